/*
 * Describes to agents the tools that make pictures, video, music, speech, Foley and lip-sync, plus
 * those that look up models, manage voices and wait for jobs. Work takes two paths:
 * generate_image, generate_video and lip_sync return a job id, which wait_jobs follows and whose
 * output lands in the project media; generate_audio, generate_speech and generate_foley lead to
 * sound that the caller registers with register_media and places with add_clips. The texts lean on
 * one another, since model ids come from list_models and voice ids from manage_voices, so renaming
 * a tool means changing those sentences too.
 */
import { DUBBING_LANGUAGES } from "../dubbing/dubbing-languages.ts";
import { JOB_WAIT_DEFAULT_SEC, JOB_WAIT_MAX_IDS, JOB_WAIT_MAX_SEC } from "../job-waits.ts";
import {
  arr,
  bool,
  CHARGE_MARKER,
  enumOf,
  int,
  num,
  obj,
  say,
  str,
  type ToolSchema,
} from "./builders.ts";
import { VOICE_LANGUAGES } from "./choices.ts";
import { EDGE_FRAME, IDEMPOTENCY_KEY, JOB_PLACE, JOB_RUNS } from "./fragments.ts";

/**
 * Belongs with the three tools whose input has a place field: generate_image, generate_video and
 * lip_sync. A tool that gains or loses place should gain or lose this sentence as well, because it
 * announces the placement up front. With place.startFrame 120, for example, the finished result is
 * put on the timeline from frame 120 in the studio; without place it lands in the project media
 * and needs a separate add_clips call. generate_audio, generate_speech and generate_foley leave
 * the sentence out and name add_clips in their descriptions instead.
 */
const PLACE_TOO = "In the studio, place also puts the result on the timeline when it is done.";

/**
 * One item of referenceImages, shared by generate_image, which takes up to 16, and generate_video,
 * which takes up to 9; the limit sits on each array, not here. Those numbers are the schema's
 * ceilings, while list_models gives the reference limits of a model. An asset id, an address and a
 * file path all travel as one string, so the schema cannot tell them apart and resolving them is
 * left to the generation. referenceVideos and referenceAudios use bare strings, so this wording
 * covers pictures only.
 */
const REFERENCE_IMAGE = str(
  "An asset id from get_state, an address, or in the desktop application a file path. Pass it straight through: the generation resolves it, with no inspect_media first.",
);

/**
 * Used twice in the speech schema, for the whole call and for a single line, so that a line's
 * emotion can replace the top-level one with a value from the same set. Both fields are optional.
 * Setting emotion makes instruction required, a condition that the schema's plain list of required
 * fields does not express, so it stands in the generate_speech description and has to be kept up
 * to date there. A call with emotion "calm", for example, should also carry an instruction such as
 * "slow and warm".
 */
const EMOTIONS = ["auto", "calm", "happy", "sad", "angry", "fearful", "disgusted", "surprised"];

/**
 * Finds its spot by quoting the words it follows rather than by a time, since the length of the
 * speech is measured only after synthesis. occurrence separates repeats: in "Now look. Now wait."
 * an afterText of "Now" with occurrence 2 points at the second "Now". It may be left out, and this
 * schema states no default for it. generate_speech accepts up to 24 of these, at the top level
 * only, because a spoken line has no pauses field. By the tool's description, setting pauses also
 * calls for an instruction.
 */
const PAUSE = obj(
  {
    afterText: str(),
    durationSec: num(undefined, { min: 0.1, max: 2 }),
    occurrence: int("The 1-based occurrence.", 1),
  },
  ["afterText", "durationSec"],
);

/**
 * One entry of lines, where only text is required: a field left out falls back to the top-level
 * value, and a field given here wins for this line. With top-level speed 1 and one line at 1.2,
 * that line alone is spoken at 1.2. modelId, language, pauseStyle and pauses have no counterpart
 * here, so they are set for the whole call. voiceId stays required at the top even when the lines
 * name their own. Changing a line's words, voice or speed means it no longer matches its earlier
 * recording and is charged again.
 */
const SPOKEN_LINE = obj(
  {
    text: str("1–1000 characters."),
    voiceId: str("This line's voice, such as another speaker's."),
    speed: num(undefined, { min: 0.5, max: 2 }),
    instruction: str(),
    emotion: enumOf(EMOTIONS),
    name: str(),
  },
  ["text"],
);

/**
 * One exact stretch of a source video; generate_foley takes 1 to 8 of them per call. sourceInSec 3
 * and sourceOutSec 4.5 make a 1.5 s span, which is rounded up to a 2 s asset, so the extra half
 * second is trimmed on add_clips. The 1 to 30 s length is a rule about the difference between two
 * fields, so it stands in the tool's text, as the schema describes fields one by one. The source
 * can be named by asset id or by URL, and neither is marked required.
 */
const FOLEY_SPAN = obj(
  {
    sourceAssetId: str(),
    sourceUrl: str(),
    sourceInSec: num(),
    sourceOutSec: num(),
    prompt: str("The audible events in the span."),
    negativePrompt: str(),
    name: str(),
    eventType: str(),
    material: str(),
    reusePolicy: enumOf(["generic", "timing-compatible", "exact-shot-only"]),
  },
  ["sourceInSec", "sourceOutSec", "prompt"],
);

/**
 * satisfies checks the entries against ToolSchema yet keeps the exact tool names in the type,
 * which a Record<string, ToolSchema> annotation would widen to any string. The six tools that make
 * media open with CHARGE_MARKER, while manage_voices puts it on "clone" and "design" alone.
 * Accepted input can differ from what is made: a durationSec of 12 passes for generate_audio but
 * yields 30 s of music, and 10 animation frames become 16, which at 200 ms each loop every 3.2 s.
 * A waitSec of 0 turns wait_jobs into a plain status read.
 */
export const GENERATION_TOOLS = {
  list_models: {
    description: say(
      'Tells what each generator accepts and costs: the enabled picture and video models (stable ids, the default model, sizes, qualities, durations, resolutions, reference limits) and, for kind "audio", music, Foley, each speech model, custom voices and speech recognition, each with its price in credits.',
      "Read it before you quote a generation or pass a model id other than the default; leave modelId out to use the default.",
    ),
    inputSchema: obj({ kind: enumOf(["image", "video", "audio", "all"]) }),
  },
  generate_image: {
    description: say(
      `${CHARGE_MARKER} Starts one picture generation and returns its job id.`,
      JOB_RUNS,
      PLACE_TOO,
      "prompt is a production-ready visual brief: subject, action, environment, camera, light, composition, exclusions.",
      "referenceImages carry identity or product constraints.",
      "sourceFrame takes a clean picture from a project video for identity or reference, in a studio project.",
      "Cover results stay in the generation history and the project library, apart from the video's timeline.",
    ),
    inputSchema: obj(
      {
        purpose: enumOf(
          ["cover", "illustration"],
          '"cover" makes a separate brand-cover delivery, never placed as B-roll.',
        ),
        sourceFrame: obj(
          {
            assetId: str(
              "The actual project video, which keeps that video's speaker and never the reference creator.",
            ),
            sourceSec: num(
              "Source seconds of the chosen expressive frame, decoded and uploaded without a model call.",
              { min: 0 },
            ),
          },
          ["assetId", "sourceSec"],
        ),
        prompt: str(),
        modelId: str("From list_models; left out, the default."),
        size: str(
          "A size or aspect ratio that list_models gives for the model, such as 1440x2560 or 9:16.",
        ),
        quality: str("A model-specific tier."),
        transparentBackground: bool(
          "A PNG with a see-through background, for stickers, logos and graphics laid over the video; only for models whose list_models entry has transparentBackground.",
        ),
        animation: obj(
          {
            frames: num(
              "8, 16, 24 or 32, default 8; another count is rounded up, and the price rises with every 8 frames.",
              { min: 2, max: 64 },
            ),
            frameMs: num("How long each frame shows, in milliseconds, default 200.", {
              min: 20,
              max: 2000,
            }),
          },
          [],
          'Makes a looping animated GIF instead of a still, with the model "gpt-image-2-6" only. The prompt describes the motion and how it loops; size is then the shape of each frame: 1:1, 16:9 or 9:16. It cannot be combined with transparentBackground.',
        ),
        referenceImages: arr(REFERENCE_IMAGE, { maxItems: 16 }),
        place: JOB_PLACE,
        idempotencyKey: IDEMPOTENCY_KEY,
      },
      ["prompt"],
    ),
  },
  generate_video: {
    description: say(
      `${CHARGE_MARKER} Starts one video generation (a few seconds long, minutes to make) and returns its job id.`,
      "list_models gives each model's lengths, shapes and inputs.",
      JOB_RUNS,
      PLACE_TOO,
      "The prompt names camera movement, subject action and sound.",
      "aspectRatio and resolution are explicit overrides of the user only: by default the take follows the canvas.",
      "Reference pictures, videos and sounds carry consistency.",
      "firstFrame and lastFrame are the pictures that the take opens and closes on; taken from the timeline around the spot where the take will sit, they join it to the footage on both sides. lastFrame needs firstFrame, and frames do not go with references.",
      'video with task "edit" or "extend" changes or continues an existing video instead, for models whose list_models entry has edit or extend; then with no frames and no reference videos. The result is a new asset, and the original stays.',
      "The take is as long as the model makes it (list_models durations), not as long as what it stands in for: insert it or trim it to its spot after it lands.",
    ),
    inputSchema: obj(
      {
        prompt: str(),
        modelId: str(),
        durationSec: num(
          "Within the model's own range from list_models; the nearest length that the model makes is used.",
          { min: 2, max: 45 },
        ),
        aspectRatio: enumOf(
          ["9:16", "16:9", "1:1", "4:3", "3:4", "21:9"],
          "One the model lists in list_models.",
        ),
        resolution: enumOf(["480p", "720p", "1080p"]),
        sound: bool(
          "Whether the clip has its own sound; only for a model whose list_models entry says that sound is optional. Left out, the model's default.",
        ),
        referenceImages: arr(REFERENCE_IMAGE, { maxItems: 9 }),
        referenceVideos: arr(str(), { maxItems: 3 }),
        referenceAudios: arr(str(), { maxItems: 3 }),
        firstFrame: EDGE_FRAME("The picture that the take opens on."),
        lastFrame: EDGE_FRAME("The picture that the take closes on."),
        video: obj(
          {
            assetId: str("A video of this project."),
            range: arr(num("Source seconds.", { min: 0 }), {
              minItems: 2,
              maxItems: 2,
              description: "[inSec, outSec] of the asset; left out, all of it.",
            }),
            clipId: str("A clip on the timeline: the span of its source that plays there."),
            url: str("A video's address."),
          },
          [],
          "The existing video to change or extend (task). Only that span is sent and billed, and it must fit the model's list_models edit or extend sourceSec.",
        ),
        task: enumOf(
          ["edit", "extend"],
          'With video: "edit" changes the video as the prompt says (same shape and length; the original stays as it is); "extend" makes new footage that continues it.',
        ),
        extend: enumOf(
          ["after", "before", "both"],
          'For "extend": after its end, before its start, or both. "after" and "before" give only the new footage (durationSec is its length), to be placed next to the original; "both" gives the whole video, the original span included (durationSec is the whole length).',
        ),
        place: JOB_PLACE,
        idempotencyKey: IDEMPOTENCY_KEY,
      },
      ["prompt"],
    ),
  },
  generate_audio: {
    description: say(
      `${CHARGE_MARKER} Makes one music track from text and returns it ready to register: an instrumental bed of 30 to 300 s.`,
      "The prompt gives genre and instrumentation, energy, its role under the picture, and constraints.",
      'register_media the result, then add_clips it with role "music".',
      "Search the official assets first.",
      "If you can generate sound yourself, do so and import the file instead.",
      "Sound effects are not generated here: take one from the official sound library through search_assets, or make it with code. Sound synchronised with a clip's own motion is generate_foley.",
    ),
    inputSchema: obj(
      {
        kind: enumOf(["music"], "Optional: music is the only kind."),
        prompt: str(),
        durationSec: num("30–300; a shorter length is made 30 s long.", { min: 1, max: 300 }),
      },
      ["prompt"],
    ),
  },
  generate_speech: {
    description: say(
      `${CHARGE_MARKER} Synthesises narration from exact, clean text with an explicit voice from the manage_voices list.`,
      'The answer is a sound asset with its transcriptText and measured durationSec, not placed: register it with register_media and place it with add_clips role "narration".',
      "The text stays word for word; delivery direction goes into instruction, which is required when emotion, pauseStyle or pauses are set.",
      "Reuse an existing generated narration asset instead of generating the same script again.",
      "lines speaks many separate lines in one call (a dub: one line per sentence). The top-level fields apply to every line unless the line sets its own, and the price is the total of the set.",
      "Each line comes back as its own asset with its measured durationSec, in the studio already registered; a line spoken before with the same words, voice and speed is reused and not charged again.",
      "A long set may return some lines as pending: call again with the same lines.",
    ),
    inputSchema: obj(
      {
        text: str("1–5000 characters; left out when lines is given."),
        voiceId: str(
          'From the manage_voices list; "elevenlabs:<voice_id>" also takes any public voice of the ElevenLabs voice library. ElevenLabs voices speak only with ElevenLabs models, other voices only with MiniMax models.',
        ),
        modelId: str(
          "A speech model id from list_models; left out, the default. A cloned or designed voice always speaks with the model it was made with.",
        ),
        language: enumOf(
          DUBBING_LANGUAGES.map(({ code }) => code),
          "The language spoken; helps short lines.",
        ),
        speed: num(undefined, { min: 0.5, max: 2 }),
        instruction: str("Delivery direction, visible to the user."),
        emotion: enumOf(EMOTIONS),
        pauseStyle: enumOf(["natural", "tight", "spacious", "dramatic"]),
        pauses: arr(PAUSE, { maxItems: 24 }),
        name: str("Library label."),
        lines: arr(SPOKEN_LINE, {
          minItems: 1,
          maxItems: 100,
          description:
            "Separate lines, each spoken as its own asset and returned by n, its place in this list counted from 0.",
        }),
      },
      ["voiceId"],
    ),
  },
  generate_foley: {
    description: say(
      `${CHARGE_MARKER} Makes picture-synchronous Foley for up to 8 exact source spans of video assets, each 1 to 30 s, generated in whole seconds rounded up: a 1.5 s span yields a 2 s asset, which you trim on add_clips.`,
      "It uploads only those spans, generates, and saves each result to the reusable sound library with its eventType, material and reusePolicy.",
      "The creator sees the list of events and the cost on Tavren's card before it starts.",
      "Prompts name only audible events grounded in the picture.",
      'Register the results with register_media, then place them all in one add_clips call with role "sfx" and no trackId.',
    ),
    inputSchema: obj({ items: arr(FOLEY_SPAN, { minItems: 1, maxItems: 8 }) }, ["items"]),
  },
  lip_sync: {
    description: say(
      `${CHARGE_MARKER} Starts one lip-sync video of 4 to 15 s from a sound address plus exactly one portrait picture or one source video, and returns its job id.`,
      JOB_RUNS,
      PLACE_TOO,
      "aspectRatio and resolution are explicit overrides of the user only.",
    ),
    inputSchema: obj(
      {
        audioUrl: str(),
        sourceImageUrl: str(),
        sourceVideoUrl: str(),
        durationSec: num("4–15.", { min: 4, max: 15 }),
        aspectRatio: enumOf(["9:16", "16:9", "1:1"]),
        resolution: enumOf(["480p", "720p", "1080p"]),
        modelId: str(),
        name: str(),
        place: JOB_PLACE,
        idempotencyKey: IDEMPOTENCY_KEY,
      },
      ["audioUrl"],
    ),
  },
  manage_voices: {
    description: say(
      "Manages the voices of generate_speech.",
      '"list" returns candidates with stable voice ids, filtered by language or query, and the account\'s prices of cloning and designing.',
      `"clone" (${CHARGE_MARKER}) creates a voice from an owned sound asset; it requires consentConfirmed true, after the user explicitly confirmed ownership.`,
      `"design" (${CHARGE_MARKER}) creates a voice from a text description.`,
      '"delete" removes a voice of the user.',
    ),
    inputSchema: obj(
      {
        action: enumOf(["list", "clone", "design", "delete"]),
        language: enumOf(VOICE_LANGUAGES),
        query: str(),
        limit: int('For "list": the most results.', 1),
        modelId: str(
          'For "list" or "clone": a speech model id; ElevenLabs models speak and clone ElevenLabs voices ("elevenlabs:<id>", any language), MiniMax models speak and clone MiniMax voices.',
        ),
        audioAssetId: str('For "clone": the owned sound asset.'),
        name: str(),
        consentConfirmed: bool('For "clone": the user\'s explicit consent.'),
        preprocess: bool('For "clone": denoise a noisy sample.'),
        prompt: str('For "design": 1–200 characters.'),
        voiceId: str('For "delete".'),
      },
      ["action"],
    ),
  },
  wait_jobs: {
    description: say(
      "Waits for jobs that you started: generate_image, generate_video, lip_sync; in the desktop application also separate_voice, separate_stems, clean_voice, stretch_audio and select_objects.",
      "It holds up to waitSec and returns as soon as one of them finishes, with each job's status, stage and outputs (asset ids for add_clips, or the files' paths).",
      "Finished outputs are already in the project media, whether or not anyone waits.",
      "While any job runs, call again with the same ids, and never start a job again to check on it.",
      "A failed job was refunded.",
    ),
    inputSchema: obj(
      {
        ids: arr(str(), {
          minItems: 1,
          maxItems: JOB_WAIT_MAX_IDS,
          description: "The job ids that the start calls returned.",
        }),
        waitSec: num(
          `The longest wait in seconds, default ${JOB_WAIT_DEFAULT_SEC}; 0 reads the status at once.`,
          { min: 0, max: JOB_WAIT_MAX_SEC },
        ),
      },
      ["ids"],
    ),
  },
} satisfies Record<string, ToolSchema>;
