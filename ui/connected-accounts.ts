/*
 * Lists the creator's accounts, each with buttons to open, check or disconnect it, and a form to
 * connect more. The page holds no list of its own: the first `connectors.list` and each
 * `onChanged` bring all accounts, and `show` builds the rows anew from them. Buttons and form just
 * call the bridge and report failures.
 */
import type { ConnectorAccount } from "../src/core/answers/connectors.ts";
import { corner, isMeant, onSubmit } from "./corner.ts";

const { connectors } = window.tavrenDesktop;

/**
 * These are suggestions for the field. Whatever is typed goes to `connect` as it stands.
 */
const PLATFORMS = ["douyin", "xiaohongshu", "bilibili"];

/** The creator's accounts on publishing platforms. */
const section = corner(
  "Connected accounts",
  `<form>
     <input name="platform" list="platforms" aria-label="Platform" placeholder="douyin" />
     <datalist id="platforms">${PLATFORMS.map((name) => `<option>${name}</option>`).join("")}</datalist>
     <button value="connect">Connect</button>
     <button value="browser" class="quiet">Connect in a browser</button>
     <button value="cancel" class="quiet">Cancel</button>
   </form>
   <ul class="accounts"></ul>`,
  "web",
);
const list = section.querySelector(".accounts") as HTMLElement;

function show(accounts: ConnectorAccount[]) {
  list.replaceChildren(...accounts.map(rowOf));
}

function rowOf(account: ConnectorAccount): HTMLElement {
  const { accountId, platform, displayName, handle, status } = account;
  const row = document.createElement("li");
  const name = document.createElement("span");
  name.textContent = `${platform} · ${[displayName, handle].filter(Boolean).join(" ")} (${status})`;
  const actions = {
    Open: () => connectors.openWorkbench(accountId),
    Check: () => connectors.verify(accountId),
    // Has to be async: the click handler calls `catch` on what each action returns, also when the
    // creator says no.
    async Disconnect() {
      const question = `Disconnect ${displayName}? You will have to sign in again.`;
      if (await isMeant(question, "Disconnect")) await connectors.disconnect(accountId);
    },
  };
  // The keys are the labels, and their order is that of the buttons, which the test relies on to
  // find Check.
  const buttons = Object.entries(actions).map(([label, act]) => {
    const button = document.createElement("button");
    button.className = "quiet";
    button.textContent = label;
    button.addEventListener("click", async () => {
      button.disabled = true;
      // The failure ends here, so the button is enabled again either way. Its text stands in place
      // of the name until the next list redraws the row.
      await act().catch((error: Error) => {
        name.title = error.message;
        name.textContent = `${displayName}: ${error.message}`;
      });
      button.disabled = false;
    });
    return button;
  });
  row.append(name, ...buttons);
  return row;
}

// Listens before it asks for the first list, so a change in between isn't missed.
connectors.onChanged((accounts) => show(accounts as ConnectorAccount[]));
void connectors.list().then((accounts) => show(accounts as ConnectorAccount[]));

onSubmit(section, async (platform, button, tell) => {
  if (button === "cancel") {
    // Gets through while a connection is still being made, because a form holds back only the
    // button that is already at work.
    await connectors.handoffAction("cancel");
    return "Cancelled.";
  }
  tell("Sign in, in the window that opens…");
  const inBrowser = { transport: "chrome-cdp", unattachedAuth: true } as const;
  const account = await connectors.connect(platform, button === "browser" ? inBrowser : {});
  return `Connected: ${(account as ConnectorAccount).displayName}.`;
});
