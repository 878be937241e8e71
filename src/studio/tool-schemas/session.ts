/*
 * Describes to agents the tools that frame an editing session: planning, finishing, the confirm
 * list, skills, the preview, undo and questions to the user. A whole-video edit can begin with
 * save_edit_plan, whose beat ids come back in finish_edit as the passages to report on;
 * finish_edit then checks the timeline and refuses while faults remain. Skills run in order too,
 * with list_skills giving the id that read_skill opens and that save_user_skill can replace. The
 * schemas carry shapes and limits while the descriptions carry rules of order and consent, so a
 * change to one often needs a change to the other.
 */
import { arr, bool, enumOf, FRAME, int, num, obj, say, str, type ToolSchema } from "./builders.ts";

/**
 * Only text is required, so an item can stand without a kind or a source. id is what ties an item
 * to the creator's earlier answer: a call to set_confirm_list replaces the whole list, and a
 * reworded item that keeps its id keeps its answer too. An item left out of the next call is gone,
 * and an empty items array clears the list, so that array must not get a minimum length.
 */
const CONFIRM_ITEM = obj(
  {
    kind: enumOf(["fact", "music", "voice"]),
    text: str("What to confirm, in the creator's language."),
    ref: str("Where it comes from: a clip id, a transcript row, a source."),
    id: str("A stable id, to keep an answer across rewrites."),
  },
  ["text"],
);

/**
 * Anchors a passage to the speech recording rather than to the timeline, so moving clips does not
 * make its times wrong; the answer of save_edit_plan tells where it plays now. With sourceInSec
 * 12.5 and sourceOutSec 20 it covers 7.5 s of the asset, wherever that stretch sits in the edit.
 * All six fields are required. A revision should send the same id for the same passage, because
 * finish_edit reports on passages by that id. One plan holds at most 80 of these.
 */
const PLAN_BEAT = obj(
  {
    id: str("A stable beat id, kept when revising."),
    assetId: str("The actual speech source asset from get_transcript."),
    sourceInSec: num("Source start, not a timeline time.", { min: 0 }),
    sourceOutSec: num("Source end.", { min: 0 }),
    quote: str(
      "One unbroken excerpt of the passage, as transcribed or as it plays now; rows may be joined.",
    ),
    direction: str(
      "The concrete treatment in natural language: everything viewers see and hear in the passage, each on the words it lands on and with when it leaves; how each picture is treated; what to keep or change; any assets to source or generate. Quiet passages led by the speaker are valid.",
    ),
  },
  ["id", "assetId", "sourceInSec", "sourceOutSec", "quote", "direction"],
);

/**
 * The second argument of obj makes status and reason required once this object is sent; the object
 * itself stays optional in finish_edit, which reads the cover scene without it. What the caller
 * adds is the part that a scene cannot show, namely why there is no cover. The third argument
 * describes the object as a whole and tells agents to leave it out in the usual case.
 */
const COVER_OUTCOME = obj(
  {
    status: enumOf(["generated", "blocked", "skipped"]),
    reason: str(
      'The actual cover outcome, in the creator\'s language; "skipped" only when the user explicitly excludes covers.',
    ),
    jobId: str("Not used after generate_cover."),
    assetId: str("Not used after generate_cover."),
  },
  ["status", "reason"],
  'Usually left out: the completion reads the cover scene. Give it only to report "skipped" (the user explicitly excluded a cover) or "blocked" (with the reason why it cannot run).',
);

/**
 * Reports on one saved passage through the id given in PLAN_BEAT, so an outcome with beatId
 * "intro" belongs to the plan entry saved as "intro". All three fields are required, so even a
 * "kept" passage needs a result that says what viewers see. finish_edit sets no minimum on its
 * list of outcomes, unlike the plan, where a beats array that is given needs at least one entry.
 */
const BEAT_OUTCOME = obj(
  {
    beatId: str("A saved plan beat id."),
    status: enumOf(
      ["applied", "kept", "changed", "blocked"],
      '"applied": something was added, reframed, restored, cut or given caption emphasis at the passage; "kept": the passage stays as it was by choice; "changed": the decision changed (say to what); "blocked": it could not be done.',
    ),
    result: str(
      "What viewers now see, with adaptations or blockers explained, in the creator's language.",
    ),
  },
  ["beatId", "status", "result"],
);

/**
 * Works as a report of exceptions: finish_edit reads from the timeline what was done, so an entry
 * matters for a capability that was left out or not completed. An edit with sound switched on but
 * none wanted would send feature "sound", status "not_needed" and a reason. The choice between the
 * last two statuses has an effect, since "blocked" keeps the edit unfinished for the creator to
 * continue.
 */
const FEATURE_OUTCOME = obj(
  {
    feature: enumOf(["graphics", "b-roll", "sound", "zoom", "transitions"]),
    status: enumOf(
      ["applied", "not_needed", "blocked"],
      '"not_needed": left out by choice; "blocked": it could not be completed.',
    ),
    reason: str("Why, in the creator's language."),
  },
  ["feature", "status", "reason"],
);

/**
 * Length limits in save_user_skill are added by spreading str(), which keeps the description
 * beside the new maxLength, such as 32000 for body. In preview, toFrame is exclusive: frame 30
 * with toFrame 90 plays 60 frames, the last being 89. ask_user and preview each serve several
 * kinds of call through one flat object, so a field that belongs to one kind cannot be marked
 * required, and the descriptions say where it applies. undo takes an empty object, because it
 * reverts one step a call and leaves nothing to choose.
 */
export const SESSION_TOOLS = {
  save_edit_plan: {
    description: say(
      "Saves the direction of a video that you are directing, and its source-anchored passages, without editing the timeline; the answer returns where each passage plays on the timeline now.",
      "The plan is optional when you direct a whole video: save one when a direction should survive a long edit or an interruption, and revise it when the direction changes.",
    ),
    inputSchema: obj({
      direction: str(
        "Concise, content-specific direction of the whole video, in the creator's language: opening, progression, pace and ending.",
      ),
      brandTreatment: str(
        "For a branded project: how its style drives this video's editorial and visual decisions, adapted to the footage rather than repeating the brand's name.",
      ),
      beats: arr(PLAN_BEAT, { minItems: 1, maxItems: 80 }),
    }),
  },
  finish_edit: {
    description: say(
      "Checks a whole-video edit and records its outcome on the creator's task card, without changing the video.",
      "The editor looks for faults that a viewer would see (speech playing twice, the recording laid over itself, a graphic doubled or unstyled, an empty music lane, a rough cut left with pending steps) and refuses while any remain, naming them all.",
      "With a cover enabled and none made yet, it makes the cover first.",
      "What each switched-on capability and each planned passage got is read from the timeline: send features only for a capability that you left out or could not complete, with the reason (blocked keeps the edit unfinished for the creator to continue).",
      "When your turn ends without this call, the editor runs the same check itself.",
    ),
    inputSchema: obj({
      cover: COVER_OUTCOME,
      beats: arr(BEAT_OUTCOME),
      brandApplication: str(
        "Optional: the concrete typography, visual treatment and pacing choices that carry the brand into this video.",
      ),
      features: arr(FEATURE_OUTCOME),
    }),
  },
  set_confirm_list: {
    description: say(
      'Hands the creator what must be confirmed before publishing: facts that you could not verify (unclear speech, inferred names, claims, sources: kind "fact") and any music or voice that you propose (kind "music" or "voice": the creator confirms or swaps them before they are used), never design choices.',
      "A call replaces the list; items that the creator already answered keep their answer; an empty list clears it.",
    ),
    inputSchema: obj({ items: arr(CONFIRM_ITEM) }, ["items"]),
  },
  list_skills: {
    description: say(
      "Lists studio skills, metadata only: Tavren's official skills (editing craft for directing, speech, captions, visuals, sound and montage) and the account's private and community skills.",
      "Themes, the look of a video, are read with read_theme.",
    ),
    inputSchema: obj({
      query: str("Filter on title or summary."),
      limit: int("The most results.", 1),
    }),
  },
  read_skill: {
    description: say(
      "Reads one studio skill as Markdown by its exact id from list_skills.",
      "An official skill that has reference files lists their topics (references): pass one of them as reference to read that file instead.",
    ),
    inputSchema: obj(
      {
        id: str("The exact skill id."),
        reference: str('A reference topic that the skill lists, such as "continuity".'),
      },
      ["id"],
    ),
  },
  save_user_skill: {
    description: say(
      "Saves a private skill made from this session's finished edit, so that the next video can be made in the same style; with skillId it changes one of the user's own skills in place.",
      'Read the skill "create-skill-from-conversation" first and follow it.',
      "Call this once, and only after the user explicitly approved the draft.",
      "A refusal names what to fix (a name already taken, instance data, a tool that no longer exists): fix exactly that, then call again.",
    ),
    inputSchema: obj(
      {
        skillId: str(
          "To change one of the user's own skills instead of saving a new one: its id from list_skills. Send the whole skill as read_skill returned it, changed only where the user asked: it replaces the saved one.",
        ),
        title: {
          ...str("The name, in the user's language, different from their other skills."),
          maxLength: 80,
        },
        summary: { ...str("One short line in the user's language."), maxLength: 300 },
        description: {
          ...str("What it makes and when to use it, in the user's language."),
          maxLength: 500,
        },
        defaultPrompt: {
          ...str(
            "An optional first message filled into the chat when the skill is picked, in the user's language; never sent by itself.",
          ),
          maxLength: 500,
        },
        body: { ...str("The skill in Markdown, written freely."), maxLength: 32000 },
      },
      ["title", "description", "body"],
    ),
  },
  preview: {
    description: say(
      "Steers what the creator sees in the editor; it needs an open editor tab.",
      '"focus" selects an element and moves the playhead to it: do this after you create or change something visible.',
      '"seek" moves the playhead to a frame, "play" runs the preview from frame (to toFrame), "pause" stops it.',
    ),
    inputSchema: obj(
      {
        action: enumOf(["focus", "seek", "play", "pause"]),
        id: str('For "focus": the clip id.'),
        frame: FRAME('Start of "seek" or "play"'),
        toFrame: FRAME('End of "play", exclusive'),
      },
      ["action"],
    ),
  },
  undo: {
    description: say(
      "Reverts the latest change, one step a call, and only when the user explicitly asks for an undo.",
      "Never undo on your own. When a result is wrong or the user wants something different, make the forward edit instead: set the value again, move the clip, or insert a removed source span again from the answer's removedSource.",
      "The history is shared with the user's own edits, so an unrequested undo can erase their work.",
      "Read get_state again afterwards: the state is restored, not patched, and ids may differ.",
    ),
    inputSchema: obj({}),
  },
  ask_user: {
    description: say(
      'kind "question" shows a small set of clickable options for a decision that only the user can make: a creative fork with no reasonable default, or which of several plausible sources to use.',
      'kind "approval" pauses for consent before a paid or irreversible proposal (title and content).',
      "Never use it to confirm a plan, an observation or a verified fact that you could simply carry out: state it once and proceed.",
      "Ask one thing at a time, and end your turn after asking: the creator answers on a card in Tavren, and the answer arrives as the creator's next message.",
    ),
    inputSchema: obj({
      kind: enumOf(["question", "approval"]),
      question: str(),
      options: arr(str(), { maxItems: 6 }),
      multiSelect: bool(),
      title: str("For an approval: its title."),
      content: str("For an approval: what will happen and what it costs."),
    }),
  },
} satisfies Record<string, ToolSchema>;
