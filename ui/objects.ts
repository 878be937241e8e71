/*
 * Lets somebody click a thing in a film, has it followed by the object model, and shows its
 * outline as the masks come. Each click adds a mark and starts the work anew with all marks so
 * far. The key names the masks to be shown, and the ticket the run that makes them; a run that
 * finds another ticket after waiting has been replaced and changes nothing more. OutlinedFilm asks
 * maskAt for each frame's mask, and lookAgain makes it ask anew when the key has changed.
 */
import { corner, onSubmit } from "./corner.ts";
import { tellFetching, whyNot } from "./fetching.ts";
import { type MatteJob, matteKey } from "./matte-key.ts";
import { type Mask, OutlinedFilm } from "./outlined-film.ts";

const { cancelScan, objectMatte, pickLocalMedia } = window.tavrenDesktop;
const HINT = "Click a thing in the film.";
const FOLLOWING = "Following it … The film plays as far as that has come.";
const MEND_HINT = `Where its outline is wrong, click again, and with Shift on what doesn't belong to it.`;
const LOST = "It can't be followed now. If the film has moved, pick it again.";
const MOST_SEC = 24 * 60 * 60;
const LOOK_AGAIN_MS = 200;
const MOST_MARKS = 32;
const MARKED_ENOUGH = `It has ${MOST_MARKS} marks, and takes no more. Forget the thing to mark it anew.`;

type Prompt = MatteJob["objects"][number]["prompts"][number];

/** A thing that is clicked in a film is followed, and outlined as far as that has come. */
if (objectMatte) {
  const section = corner(
    "Things in a film",
    `<form><button value="pick">Pick a film</button>
       <button value="forget" class="quiet">Forget the thing</button></form><div hidden></div>`,
    "picture",
  );
  section.className = "objects";
  const place = section.querySelector("div") as HTMLDivElement;
  const film = new OutlinedFilm(place, maskAt);
  let sig = "";
  let prompts: Prompt[] = [];
  /** Of the thing's masks. */
  let key = "";
  /** While it is being followed. */
  let ticket = "";

  onSubmit(section, async (_text, button) => {
    if (button === "forget") {
      forget();
      return sig ? HINT : "Pick a film first.";
    }
    const [picked] = await pickLocalMedia({ kinds: ["video"] });
    if (!picked) return "No film was picked.";
    forget();
    // Until the new film is open there is none. If opening it fails, "Forget the thing" answers
    // that a film must be picked first.
    sig = "";
    await film.open(picked);
    sig = picked.contentSig;
    return HINT;
  });
  const said = section.querySelector("output") as HTMLOutputElement;

  film.canvas.addEventListener("click", ({ offsetX, offsetY, shiftKey }) => {
    if (prompts.length === MOST_MARKS) {
      said.textContent = MARKED_ENOUGH;
      return;
    }
    const { clientWidth, clientHeight } = film.canvas;
    // The point is a share of the picture, whatever size the canvas is shown at: a click at 160 of
    // 640 gives an x of 0.25.
    const point = { x: offsetX / clientWidth, y: offsetY / clientHeight, keep: !shiftKey };
    // The time is that of the frame on the canvas, which may lag behind the video's own.
    prompts.push({ t: film.shown, points: [point] });
    void follow();
  });

  function forget() {
    stop();
    prompts = [];
    key = "";
    film.lookAgain();
  }

  async function follow() {
    stop();
    const mine = crypto.randomUUID();
    ticket = mine;
    const job = { from: 0, to: Math.min(film.duration, MOST_SEC), objects: [{ prompts }] };
    said.textContent = FOLLOWING;
    const itsKey = await matteKey(sig, job);
    // Another click or "Forget the thing" may have come while the key was made. Without this check
    // the older run would bring back its own key.
    if (ticket !== mine) return;
    key = itsKey;
    film.lookAgain();
    const stopTelling = tellFetching("edgetam", FOLLOWING, (how) => {
      if (ticket === mine) said.textContent = how;
    });
    const how = await trackedHow(job, mine);
    stopTelling();
    if (ticket !== mine) return;
    // An empty ticket tells maskAt that no more masks are on their way, and keeps stop from
    // cancelling a run that has ended.
    ticket = "";
    said.replaceChildren(how);
  }

  // The ticket here is this run's own and hides the outer one, which may change meanwhile. Errors
  // become text, so follow always gets something to show.
  async function trackedHow(job: MatteJob, ticket: string): Promise<string | Node> {
    try {
      const found = await objectMatte?.track(sig, job, ticket);
      const seen = found?.objects[0]?.present;
      if (!found || seen === undefined) return await whyNot(["edgetam"], LOST);
      // Frames become seconds by the step between them: 50 frames at a step of 1/30 give "1.7".
      const seconds = (frames: number) => (frames * found.step).toFixed(1);
      return `It is seen for ${seconds(seen)} of ${seconds(found.count)} s. ${MEND_HINT}`;
    } catch (error) {
      return `That failed: ${(error as Error).message}`;
    }
  }

  // Besides cancelling, this empties the ticket, by which a waiting follow sees that it is no
  // longer wanted.
  function stop() {
    if (ticket) void cancelScan(ticket);
    ticket = "";
  }

  async function maskAt(t: number): Promise<Mask | null> {
    const mine = key;
    // With no key there is no outline, and the answer is null at once. A changed key ends the
    // wait, since masks of the old one are no longer wanted.
    while (mine && mine === key) {
      const mask = (await objectMatte?.frame(mine, t)) as Mask | null;
      // While a ticket is set, a missing mask may still come and is asked for again. Without one,
      // null is final.
      if (mask || !ticket) return mask;
      await new Promise((resolve) => setTimeout(resolve, LOOK_AGAIN_MS)); // it hasn't begun
    }
    return null;
  }
}
