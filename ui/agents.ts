/*
 * Builds the panel in which a creator picks an agent, installs it or signs in, and talks with it
 * about the open project. A `project` event on the document changes the project: its tools are
 * served, and a running session or an earlier conversation is looked up. Without a running
 * session, one is opened by the first message. `projectId` and `sessionId` say what is on view
 * now. The creator can move on during any wait, so late answers are checked against them before
 * they touch the page.
 */
import type {
  AgentListing,
  AgentMode,
  AgentSessionInfo,
  HostEvent,
} from "../src/core/answers/agents.ts";
import { answerTool } from "./agent-tools.ts";
import { Conversation } from "./conversation.ts";
import { corner } from "./corner.ts";
import { offerPicks } from "./picks.ts";
import { refresh, saveEdits } from "./projects.ts";

const { agents } = window.tavrenDesktop;
// Without agents on the desktop side there is no panel at all.
if (agents) showAgents(agents);

function showAgents(studio: NonNullable<typeof agents>) {
  const section = corner(
    "Agent",
    `<form class="choice">
       <select name="agent" aria-label="Agent"></select>
       <select name="mode" aria-label="What it may do">
         <option value="edit">May edit</option><option value="plan">Only plans</option></select>
       <span class="setup"></span>
     </form>
     <div class="conversation" role="log"></div>
     <form class="message">
       <textarea name="message" aria-label="Message" rows="3"
         placeholder="What shall we make?" required></textarea>
       <button value="send">Send</button>
       <button value="stop" class="quiet" formnovalidate hidden>Stop</button>
       <details class="picks"></details>
     </form>
     <output></output>`,
    "work",
  );
  section.className = "agents";
  section.hidden = true;
  const part = <Kind extends HTMLElement>(selector: string) =>
    section.querySelector(selector) as Kind;
  const choice = part<HTMLSelectElement>("[name=agent]");
  const mode = part<HTMLSelectElement>("[name=mode]");
  const message = part<HTMLTextAreaElement>("textarea");
  const said = part("output");

  // The function reads variables that are declared further down, so `offerPicks` may not call it
  // at once, but only after this set-up has got past them.
  const picks = offerPicks(part(".picks"), () => ({ projectId, agent: chosen()?.id }));

  let listed: AgentListing[] = [];
  // The agent that should be selected, kept even while the list does not have it yet.
  let wanted = "";
  let projectId = "";
  let sessionId = "";
  // Ends the serving of the open project's tools. `openProject` puts a new one here for each
  // project.
  let stopServing = () => {};
  /** Until a session's history is here, what it tells is in there too. */
  let isReading = false;
  /** The projects for which a session is being opened. */
  const coming = new Set<string>();
  const conversation = new Conversation(part(".conversation"), (approvalId, optionId) =>
    attempt(() => studio.respondApproval(sessionId, approvalId, optionId)),
  );

  // Runs what the creator asked for and turns a failure into a line of text. Its promise does not
  // reject, so callers can leave it unawaited.
  async function attempt(run: () => Promise<unknown>) {
    said.textContent = "";
    try {
      await run();
    } catch (error) {
      said.textContent = `That failed: ${(error as Error).message}`;
    }
  }

  const chosen = () => listed.find(({ id }) => id === choice.value);

  // Choosing an agent and signing in

  async function listAgents(fresh = false) {
    listed = await studio.list({ fresh });
    const options = listed.map(({ id, name, installed }) => {
      return new Option(installed ? name : `${name} (not installed)`, id);
    });
    choice.replaceChildren(...options);
    // New options lose the old selection, so the wanted agent is chosen again.
    choose(wanted);
  }

  /** The agents may still be looked for. */
  function choose(agentId: string) {
    // Remembered first: if a project names its agent before the list has come, `listAgents` makes
    // the choice later.
    wanted = agentId;
    if (listed.some(({ id }) => id === agentId)) choice.value = agentId;
    showSetup();
  }

  function showSetup() {
    const agent = chosen();
    const place = part(".setup");
    place.replaceChildren();
    if (!agent) return;
    const offer = (label: string, run: () => Promise<unknown>) => {
      const button = Object.assign(document.createElement("button"), { textContent: label });
      // Inside a form a button submits unless told otherwise, and this form has no handler that
      // would stop the page from loading anew.
      button.type = "button";
      button.addEventListener("click", () => {
        said.textContent = "";
        showWaiting(agent);
        // `attempt` swallows the failure, so the set-up is drawn again either way: with the same
        // button if nothing changed, or with the next step.
        attempt(run).finally(showSetup);
      });
      place.append(button);
    };
    // Signing in is offered once the agent is installed. One that can't be installed here shows
    // its reason instead.
    if (!agent.installed) {
      if (agent.installable) offer("Install", () => studio.install(agent.id));
      else place.textContent = agent.reason ?? "";
    } else if (!agent.signedIn) {
      offer("Sign in", () => signIn(agent));
    }
  }

  function showWaiting({ id, name }: AgentListing) {
    const stop = Object.assign(document.createElement("button"), { textContent: "Give up" });
    stop.type = "button";
    stop.className = "quiet";
    stop.addEventListener("click", () => studio.cancelSetup(id));
    part(".setup").replaceChildren(`Waiting for ${name}… `, stop);
  }

  async function signIn({ id, name, signedIn }: AgentListing) {
    // Undefined means that nobody knows yet, unlike false. Connecting finds out, and if it
    // succeeds there is nothing left to do.
    const isUnknown = signedIn === undefined;
    if (isUnknown && (await studio.connect(id)).status === "connected") return;
    const ways = await studio.authMethods(id);
    const [way] = ways;
    if (!way) throw new Error(`${name} offers no way to sign in here`);
    // A single way needs no choosing. With several, each becomes a button, and the function rests
    // until one is clicked.
    if (ways.length === 1) return studio.authenticate(id, way.id);
    const place = part(".setup");
    const picked = Promise.withResolvers<string>();
    place.replaceChildren(
      ...ways.map((one) => {
        const button = Object.assign(document.createElement("button"), { textContent: one.name });
        button.type = "button";
        button.addEventListener("click", () => picked.resolve(one.id));
        return button;
      }),
    );
    const methodId = await picked.promise;
    // Puts the waiting line in place of the buttons. It uses just the id and the name; the other
    // fields are there for the type.
    showWaiting({ id, name, installed: true, embeddable: true });
    await studio.authenticate(id, methodId);
  }

  // The conversation

  /** Takes up a session, with all that it has told so far. */
  async function follow(id: string) {
    // Set before the history is asked for, so that `hear` takes this session's events in the
    // meantime. While `isReading` is true they move the buttons but are not written down, or they
    // would stand in the conversation twice.
    sessionId = id;
    isReading = true;
    const history = await studio.history(id);
    isReading = false;
    if (sessionId !== id) return; // the creator has gone on, or the session has ended
    conversation.clear();
    // Replaying through `hear` also replays the changes of state, so the buttons end up as the
    // last one leaves them.
    for (const event of history) hear(event);
  }

  /** Another agent or mode would end the session in the middle of its work. */
  function showBusy(isBusy: boolean) {
    part("[value=send]").hidden = isBusy;
    part("[value=stop]").hidden = !isBusy;
    choice.disabled = mode.disabled = isBusy;
  }

  function hear(event: HostEvent) {
    // Events of other sessions are dropped here. They are in the history when that session is
    // taken up.
    if (event.sessionId !== sessionId) return;
    if (!isReading) conversation.hear(event);
    if (event.type !== "state_changed") return;
    showBusy(event.status === "running" || event.status === "awaiting_approval");
    if (event.status !== "closed") return;
    // With no session, the next message opens a new one.
    sessionId = "";
    said.textContent = event.error ?? "";
  }

  /** Until the agent has come, its session stays as it was asked for. */
  function showComing() {
    // Kept by project: while Harbour's agent is coming, Quay's controls stay free.
    const isComing = coming.has(projectId);
    for (const control of [choice, mode, part<HTMLButtonElement>("[value=send]")]) {
      control.disabled = isComing;
    }
  }

  /** Whether an agent begins anew although there was a conversation to go on with. */
  async function hasLost({ projectId, agentId, createdAt, meta }: AgentSessionInfo) {
    if (meta?.resumed) return false;
    const all = await studio.conversations(projectId);
    // The session must not count itself, so a conversation has to be older than it, and with the
    // same agent.
    return all.some((one) => one.agentId === agentId && one.createdAt < createdAt);
  }

  async function openSession(): Promise<string> {
    const agent = chosen();
    if (!agent) throw new Error("choose an agent first");
    // Fixed before the first wait, since the creator may open another project while the agent is
    // coming.
    const about = { agentId: agent.id, projectId, mode: mode.value as AgentMode };
    said.textContent = `${agent.name} is coming…`;
    coming.add(about.projectId);
    showComing();
    try {
      const session = await studio.createSession(about);
      // If the creator has gone elsewhere, the page is left alone. The id is still returned, so
      // the message reaches the session it was written for.
      if (projectId === about.projectId) {
        const isLost = await hasLost(session);
        said.textContent = isLost
          ? `${agent.name} couldn't bring your conversation back: tell it again what it should know.`
          : "";
        mode.value = session.mode;
        await follow(session.sessionId);
      }
      return session.sessionId;
    } finally {
      // Also after a failure, or the project's controls would stay locked.
      coming.delete(about.projectId);
      showComing();
    }
  }

  /** A session keeps its mode and its agent: another one goes on with the conversation. */
  async function leaveSession() {
    const left = sessionId;
    // Forgotten before it is closed, so that `hear` ignores the closing and the panel is free at
    // once.
    sessionId = "";
    showBusy(false);
    if (left) await studio.closeSession(left);
  }

  async function openProject(id: string) {
    if (id === projectId) return;
    // The old project's tools end before the new id is set, so that one project at most is served.
    stopServing();
    projectId = id;
    sessionId = "";
    section.hidden = !id;
    conversation.clear();
    showBusy(false);
    showComing();
    if (!id) return;
    // Before a session opens: an agent asks for its tools first.
    stopServing = studio.serveTools(id, (request) =>
      answerTool(id, request, { save: saveEdits, refresh }),
    );
    // Asked side by side. The first of each list counts, and a running session goes before an
    // earlier conversation.
    const [[session], [earlier]] = await Promise.all([
      studio.listSessions(id),
      studio.conversations(id),
    ]);
    if (projectId !== id) return;
    const agent = session ?? earlier;
    if (agent) choose(agent.agentId);
    if (!session) {
      // Nothing is opened yet: the agent starts when the creator writes.
      if (earlier)
        said.textContent = "Write, and your conversation goes on, if the agent still has it.";
      return;
    }
    mode.value = session.mode;
    // The list already knows whether the agent is at work, so the buttons need not wait for the
    // history.
    showBusy(session.status === "running" || session.status === "awaiting_approval");
    await follow(session.sessionId);
  }

  part("form.message").addEventListener("submit", (event) => {
    event.preventDefault();
    const { submitter } = event as SubmitEvent;
    attempt(async () => {
      if ((submitter as HTMLButtonElement | null)?.value === "stop") {
        // Set before the wait, so it holds by the time the events that follow the cancelling are
        // heard.
        conversation.isStopped = true;
        await studio.cancel(sessionId);
        return;
      }
      const text = message.value;
      const picked = picks.picked();
      const skills = picked.length > 0 ? picked : undefined;
      // Opens a session just when there is none. If that or the sending fails, the line below is
      // not reached and the text stays in its box.
      await studio.prompt(sessionId || (await openSession()), text, undefined, skills);
      // What the creator typed during the wait is kept: the box is emptied only if it still holds
      // what was sent.
      if (message.value === text) message.value = "";
    });
  });
  message.addEventListener("keydown", (event) => {
    // Shift+Enter makes a new line, and an Enter that completes a composed character, as in
    // Korean, is not meant to send.
    if (event.key !== "Enter" || event.shiftKey || event.isComposing) return;
    event.preventDefault();
    // A click goes through the form's own check, so an empty message is not sent, and a disabled
    // button does nothing.
    part<HTMLButtonElement>("[value=send]").click();
  });
  // Setting the value in code fires no change event, so a choice made by `openProject` does not
  // end a session. One made by the creator does.
  choice.addEventListener("change", () => {
    choose(choice.value);
    conversation.clear();
    attempt(leaveSession);
  });
  mode.addEventListener("change", () => attempt(leaveSession));
  document.addEventListener("project", (event) => {
    // The detail is the project's id, and an empty one closes the panel.
    attempt(() => openProject((event as CustomEvent<string>).detail));
  });
  studio.onEvent(hear);
  studio.onChanged(() => attempt(listAgents));
  attempt(listAgents);
}
