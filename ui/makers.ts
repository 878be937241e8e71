/*
 * Builds the panel where the creator picks a maker for each kind of media and can order a picture
 * directly. The lists are gathered from the site, the agents, the creator's connected account and
 * the speech models, and are drawn again whenever agents, account or an approval change. A picture
 * is ordered with one request id, which ties together its approval cards, its waiting and its
 * stopping. Without agents in the desktop bridge no panel is made.
 */
import type { DreaminaKind } from "../src/core/answers/dreamina.ts";
import { dreaminaValue, type MadeKind, ownGenerator, PICK_KEYS } from "../src/generation/picks.ts";
import { TAVREN_SPEECH_MODELS } from "../src/generation/speech-models.ts";
import { Conversation } from "./conversation.ts";
import { corner, onSubmit } from "./corner.ts";
import { openedProject } from "./projects.ts";

const { agents, dreamina } = window.tavrenDesktop;

/**
 * The keys are the names of the select fields too, and their order is the order on the page.
 */
const KINDS: Record<MadeKind, string> = {
  image: "Pictures",
  video: "Video",
  speech: "Speech",
  music: "Music",
};
/**
 * How long one wait_jobs call may wait. A job that takes longer is simply asked about again.
 */
const WAIT_SEC = 40;

type Maker = { id: string; name: string };
type Receipt = {
  jobId?: string;
  error?: string;
  fix?: string;
  data?: { id?: string; jobs?: { status: string; error?: string }[] };
};

/** The creator picks who makes what, for agents too, and has pictures made without one. */
if (agents) {
  // TypeScript forgets inside the function declarations below that agents was checked, but this
  // constant has the checked type.
  const studio = agents;
  const section = corner(
    "Who makes what",
    `<form>
       ${Object.entries(KINDS)
         .map(([kind, label]) => `<label>${label} <select name="${kind}"></select></label>`)
         .join("")}
       <input name="prompt" aria-label="What the picture shows" placeholder="A lighthouse at dusk" />
       <button value="make">Make a picture</button>
       <button value="stop" class="quiet">Stop</button>
     </form>
     <div class="conversation" role="log"></div>`,
    "skills",
  );
  section.className = "makers";
  const field = <Kind extends HTMLElement>(name: string) =>
    section.querySelector(`[name=${name}]`) as Kind;
  // Names the latest order. Events are matched against it, so cards of earlier orders are no
  // longer heard.
  let requestId = "";
  let isStopped = false;
  const cards = new Conversation(
    section.querySelector(".conversation") as HTMLElement,
    (approvalId, optionId) => studio.answerGeneration(requestId, approvalId, optionId),
  );
  studio.onEvent((event) => {
    if (event.sessionId === `direct-${requestId}`) cards.hear(event);
    if (event.type === "approval_resolved") void showMakers(); // "Always" may have changed a pick
  });

  for (const kind of Object.keys(KINDS) as MadeKind[]) {
    field(kind).addEventListener("change", () => {
      const { value } = field<HTMLSelectElement>(kind);
      // The empty value stands for Tavren and is sent as null, which clears the pick for this
      // kind.
      return studio.setGenerationModels({ [PICK_KEYS[kind]]: value || null });
    });
  }
  studio.onChanged(() => void showMakers());
  dreamina.onState(() => void showMakers());
  void showMakers();

  onSubmit(section, async (_text, button, tell) => {
    if (button === "stop") {
      if (!requestId) return "Nothing is being made.";
      // Set before the await, so that a wait that returns during the stopping already ends as
      // stopped.
      isStopped = true;
      await studio.stopGeneration(requestId);
      return "Stopped. What was begun already still comes into the project.";
    }
    const projectId = openedProject();
    if (!projectId) return "Open a project first.";
    // The new id must be in place before the first call, as both the cards and the Stop button go
    // by it.
    requestId = crypto.randomUUID();
    isStopped = false;
    cards.clear();
    tell("It is being made…");
    return makePicture(projectId, field<HTMLInputElement>("prompt").value);
  });

  async function ask(projectId: string, name: "generate_image" | "wait_jobs", args: object) {
    const { text } = await studio.generate({ requestId, projectId, name, args: { ...args } });
    // An answer that isn't JSON is taken as the error text itself, so callers deal with one shape
    // only.
    try {
      return JSON.parse(text) as Receipt;
    } catch {
      return { error: text };
    }
  }

  async function makePicture(projectId: string, prompt: string): Promise<string> {
    // The job's id may come at the top or within data. Without either the order was refused, and
    // the advice on how to fix it is told rather than the bare error.
    const { jobId, data, ...refusal } = await ask(projectId, "generate_image", { prompt });
    const id = jobId ?? data?.id;
    if (!id) return refusal.fix ?? refusal.error ?? "Nothing came of it.";
    for (;;) {
      const waited = await ask(projectId, "wait_jobs", { ids: [id], waitSec: WAIT_SEC });
      const job = waited.data?.jobs?.[0];
      // Looked at before the job's status, so even a job that succeeded at the last moment reads
      // as stopped.
      if (isStopped) return "Stopped.";
      if (job?.status === "running") continue;
      return job?.status === "succeeded"
        ? "It is among the project's media."
        : (job?.error ?? waited.error ?? "Nothing came of it.");
    }
  }

  async function showMakers() {
    const kinds = Object.keys(KINDS) as MadeKind[];
    const found = await Promise.all(kinds.map(makersOf));
    const picks = await studio.generationModels(); // the creator may have picked meanwhile
    for (const [index, kind] of kinds.entries()) {
      // Promise.all keeps the order of kinds, so the same index finds the makers of this kind.
      const makers = [{ id: "", name: "Tavren" }, ...(found[index] ?? [])];
      const picked = picks[PICK_KEYS[kind]] ?? "";
      // A pick that nobody offers at the moment, such as a site model while the site is away,
      // stays in the list under its id. Otherwise the field would show another maker than the one
      // that is set.
      if (!makers.some(({ id }) => id === picked)) makers.push({ id: picked, name: picked });
      field(kind).replaceChildren(
        ...makers.map(({ id, name }) => new Option(name, id, false, id === picked)),
      );
    }
  }

  async function makersOf(kind: MadeKind): Promise<Maker[]> {
    // The account lists speech and music together as audio. For "music" the audio models are
    // fetched, and the filter below keeps those whose audio is "music". The site is not asked for
    // either.
    const isSound = kind === "speech" || kind === "music";
    const [site, listed, account] = await Promise.all([
      isSound ? [] : siteModels(kind),
      studio.list(),
      accountModels(isSound ? "audio" : kind),
    ]);
    const speech = kind === "speech" ? TAVREN_SPEECH_MODELS : [];
    return [
      ...site,
      ...speech.map((id) => ({ id, name: id })),
      ...listed.flatMap(({ id, name }) => {
        // An agent is offered only for a kind that it has a generator for. Its value carries a
        // prefix, as in "agent:antigravity", which keeps it apart from the ids of models.
        const own = ownGenerator(id, kind);
        return own ? [{ id: `agent:${id}`, name: `${name} (${own.name})` }] : [];
      }),
      ...account
        .filter(({ audio }) => !isSound || audio === kind)
        .map(({ id, name }) => ({ id: dreaminaValue(id), name: `${name} (your account)` })),
    ];
  }

  async function accountModels(kind: DreaminaKind) {
    const { status } = await dreamina.state();
    // An account that isn't connected, or whose list fails, adds no makers but doesn't empty the
    // rest of the field.
    return status === "connected" ? dreamina.models(kind).catch(() => []) : [];
  }
}

/** None while the site can't be reached. */
async function siteModels(kind: string): Promise<Maker[]> {
  const answer = await fetch(`/api/models?kind=${kind}`).catch(() => null);
  if (!answer?.ok) return [];
  const { models = [] } = (await answer.json()) as { models?: Partial<Maker>[] };
  // Entries without an id are dropped, and one without a name shows its id.
  return models.flatMap(({ id, name = id }) => (id ? [{ id, name: String(name) }] : []));
}
