/*
 * Tells the agent what the graphic tool does and which arguments it takes. It is plain data, put
 * together once when the module loads, with the schemas for the spoken words and the box nested in
 * the main one. Its texts are instructions that an agent acts on, so a new wording can change
 * behaviour as much as a new type does. Conditions that tie arguments together stand here in words
 * only; the code that reads a call has to enforce them.
 */
import { arr, bool, int, num, obj, str } from "../../studio/tool-schemas/builders.ts";
import { cancelSchema, waitSecSchema } from "../media/job-arguments.ts";

/**
 * These fields are the ones that `readOn` takes. It trims the words, so " harbour " in row 2 goes
 * on as "harbour", and it refuses a row that is negative or not whole. The anchor is for live
 * graphics: a baked call that has it but neither a whole `startFrame` nor a `clipId` is refused.
 */
const onSchema = obj(
  {
    index: int("Transcript row from get_transcript."),
    text: str("The exact word(s) copied from that row."),
    assetId: str("Transcribed source; default the narration."),
  },
  ["index", "text"],
  "Spoken-word anchor (live mode): starts on the first word, stays synced through recuts, and passes word timings as ctx.words.",
);

/**
 * An agent is asked for all four sides, while `readBox` fills in any that are missing from the
 * whole frame. The units are fractions, so a width of 0.5 on a canvas 400 wide is 200 pixels. The
 * default named in the text has to agree with the one that `readBox` uses.
 */
const boxSchema = obj(
  { x: num(), y: num(), w: num(), h: num() },
  ["x", "y", "w", "h"],
  "Where the graphic sits, in canvas units (0–1). Default the whole frame {x:0,y:0,w:1,h:1}.",
);

/**
 * Only `html` is required, because the need for the rest depends on the case: a new live graphic
 * takes `on`, or `startFrame` with `durationFrames`, while a baked one takes `durationFrames` with
 * `startFrame` or `clipId`. The limit of 8 fonts is also held by `MAX_FONTS`, so the two have to
 * change together. `waitSec` and `cancel` keep the shared job schemas and replace just their
 * descriptions.
 */
export const RENDER_GRAPHIC = {
  description:
    "Design a graphic as code and place or update it directly on the timeline as a Live Code Block (instant, interactive, resolution-independent). Write HTML + <style> + SVG / <canvas> / WebGL + <script> with `frame(t, el, ctx)` (or `window.frameAt(t)` / GSAP `tl`). `ctx` provides `{ width, height, duration, t, words, active, data, progress(start, dur) }`. Every frame must depend on `t` only: no timers, unseeded `Math.random`, clock, or external CDN scripts/network in live mode. Optional top-level `const DATA = { ... }` (or the `data` parameter with string, #hex color, number, boolean values) automatically reflects into editable Inspector controls — expose only genuinely useful user-facing wording, colors, and visual toggles/values (omit low-value timing `speed` on word-locked animations or `offsetX`/`offsetY` that duplicate dragging on stage), and ensure every color/field in `DATA` actually drives a visible element in that block (never copy shared palette colors onto a raster `<img>` sticker block or hardcode a hex color where a `DATA` color variable applies); pass `fontFamily` (e.g. `google:Anton`, `web:<id>`, `user:<id>`, `local:<family>`) or `fonts` (array or `{ display, body }`) to load fonts and bind `var(--font-display)` / `var(--font-body)` directly without a dummy `set_look` piece; pass `on: { index, text }` from get_transcript to anchor to spoken words so recuts stay synced, or `startFrame` + `durationFrames` for unanchored spans. Call again with `clipId` to update code/data/box in place. Returns the clip id and 3 composited inspection frames. Escape hatch: set `bake: true` ONLY when a standalone page truly needs external CDN network scripts/fonts or raw transparent `.webm` footage (e.g. `read_body` follow); baked pages require `#stage`, `window.frameAt(t)`, `window.__ready = true`, `durationFrames`, and `startFrame` (or `clipId`).",
  inputSchema: obj(
    {
      html: str(
        "The markup and optional script (`DATA`, `frame(t, el, ctx)` or a GSAP timeline `tl`). With `bake: true` a complete standalone page.",
      ),
      on: onSchema,
      startFrame: int(
        "Timeline frame where it starts (omit with `on`; ignored with `clipId` unless moving).",
      ),
      durationFrames: int(
        "How long it plays, in timeline frames (optional with `on` or `clipId` in live mode; required with `startFrame` or `bake: true`).",
        1,
      ),
      box: boxSchema,
      data: {
        type: "object",
        description:
          "Plain key/value pairs (string, #hex color, number, boolean) for useful Inspector controls, merged into ctx.data and DATA.",
      },
      fontFamily: str(
        "One font id as search_assets kind font gives them (such as `google:Anton`, `web:<id>`, `user:<id>`, `local:<family>`, `sans`, `serif`, `mono`): loads the font and binds `var(--font-display)`.",
      ),
      fonts: {
        anyOf: [arr(str(), { maxItems: 8 }), obj({ display: str(), body: str() })],
        description:
          "Font ids to load on this block, bound to `var(--font-display)` and `var(--font-body)`.",
      },
      clipId: str(
        "An existing graphic clip to update in place (preserves unset timing/box/overrides in live mode; re-renders video in `bake: true` mode).",
      ),
      trackId: str("Lane to place it on; omit for the default lane."),
      label: str("Short timeline label."),
      fit: bool(
        "Live mode: false (default) keeps your exact box/full-frame layout; true auto-fits text and avoids face/captions.",
      ),
      bake: bool(
        "Set true ONLY when external CDN network access or raw `.webm` footage is strictly required. Default false (Live Code Block).",
      ),
      waitSec: {
        ...waitSecSchema,
        description: `Baked mode: ${waitSecSchema.description.toLowerCase()}`,
      },
      cancel: {
        ...cancelSchema,
        description: "Baked mode: stop the render of the same arguments.",
      },
    },
    ["html"],
  ),
};
