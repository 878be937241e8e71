/*
 * Shows the creator's own generation account and lets them connect it, give up or sign out. The
 * buttons just send a wish to the desktop side; what the panel shows comes back as a state, which
 * `show` paints whole. Such states arrive whenever the desktop side reports one, and once at the
 * start because the page asks.
 */
import type { DreaminaRegion, DreaminaState } from "../src/core/answers/dreamina.ts";
import { corner } from "./corner.ts";

const { dreamina } = window.tavrenDesktop;

const section = corner(
  "Your own generation account",
  `<form>
     <select name="region">
       <option value="global">Dreamina</option>
       <option value="cn">Jimeng</option>
     </select>
     <button value="connect">Connect</button>
     <button value="cancel" class="quiet" hidden>Cancel</button>
     <button value="disconnect" class="quiet" hidden>Sign out</button>
   </form>
   <output></output>`,
  "web",
);
section.className = "account";
const part = <Kind extends HTMLElement>(selector: string) =>
  section.querySelector(selector) as Kind;
const region = part<HTMLSelectElement>("select");
const said = part("output");

/**
 * Keyed by the status type, so a new status does not compile until it has its words here.
 */
const SAYS: Record<DreaminaState["status"], string> = {
  off: "Not connected.",
  installing: "Fetching the service's program…",
  "signing-in": "Sign in in your browser…",
  "signed-out": "Signed out.",
  connected: "Connected",
};
const FAILED = {
  install: "The service's program could not be fetched. Try again.",
  "sign-in": "Signing in did not work. Try again.",
};

function show({ status, account, failed, ...state }: DreaminaState) {
  const isBusy = status === "installing" || status === "signing-in";
  const isConnected = status === "connected";
  // A state without a region leaves the creator's choice as it is.
  if (state.region) region.value = state.region;
  region.disabled = isBusy || isConnected;
  part("[value=connect]").hidden = isBusy || isConnected;
  part("[value=cancel]").hidden = !isBusy;
  part("[value=disconnect]").hidden = !isConnected;
  // A missing name or number of credits drops out, with its dot. "User 7" with 100 credits gives
  // "Connected · User 7 · 100 credits".
  const who = [account?.name, account?.credits && `${account.credits} credits`].filter(Boolean);
  const about = isConnected ? [SAYS.connected, ...who].join(" · ") : SAYS[status];
  // A failure takes the place of the status's words, while the buttons above still go by the
  // status.
  said.textContent = failed ? FAILED[failed] : about;
}

const actions: Record<string, () => Promise<unknown>> = {
  connect: () => dreamina.connect(region.value as DreaminaRegion),
  cancel: dreamina.cancel,
  disconnect: dreamina.disconnect,
};

part("form").addEventListener("submit", async (event) => {
  event.preventDefault();
  // The three buttons share one form, and the value of the one that was pressed names the action.
  const { value } = (event as SubmitEvent).submitter as HTMLButtonElement;
  try {
    await actions[value]?.();
  } catch (error) {
    said.textContent = `That failed: ${(error as Error).message}`;
  }
});
// Listening comes before asking, so that a change between the two is not missed.
dreamina.onState(show);
dreamina.state().then(show);
