/**
 * Lists the effects that can join two clips at a cut, pairing each id with the key under which its
 * display name is looked up. A separate set marks the ids that also need a direction, and a
 * constant gives the longest duration in seconds. The set repeats ids from the list as plain
 * strings, so renaming an effect means changing both places; the compiler won't notice a mismatch.
 */
type TransitionEffect = {
  id: string;
  /** The key of its display name. */
  name: string;
};

/**
 * Ids and name keys don't always share a word: "fade" is shown under common.dissolve and "dreamy"
 * under common.wave, so neither can be derived from the other.
 */
export const CUT_TRANSITION_EFFECTS: readonly TransitionEffect[] = [
  { id: "fade", name: "common.dissolve" },
  { id: "fadeblack", name: "common.dipBlack" },
  { id: "flash", name: "common.flash" },
  { id: "blur", name: "common.defocus" },
  { id: "directional", name: "common.push" },
  { id: "slide", name: "common.slideOver" },
  { id: "whippan", name: "common.whipPan" },
  { id: "directionalwipe", name: "common.wipe" },
  { id: "zoominout", name: "common.zoomThrough" },
  { id: "crosszoom", name: "common.crossZoom" },
  { id: "camerashake", name: "common.shake" },
  { id: "whipspin", name: "common.whipSpin" },
  { id: "rotatescale", name: "common.rotate" },
  { id: "stretchslide", name: "common.stretchSlide" },
  { id: "circleopen", name: "common.circle" },
  { id: "clockwipe", name: "common.clockWipe" },
  { id: "heart", name: "common.heartWipe" },
  { id: "eyeblink", name: "common.blink" },
  { id: "windowslice", name: "common.blinds" },
  { id: "squares", name: "common.squares" },
  { id: "pixelize", name: "common.pixelate" },
  { id: "cube", name: "common.cube" },
  { id: "doorway", name: "common.doorway" },
  { id: "pageflip", name: "common.pageTurn" },
  { id: "popin", name: "common.popIn" },
  { id: "bloom", name: "common.bloom" },
  { id: "lightleak", name: "common.lightLeak" },
  { id: "grayscale", name: "common.fadeToGray" },
  { id: "glitch", name: "common.glitch" },
  { id: "vhs", name: "common.vhs" },
  { id: "tvoff", name: "common.tvOff" },
  { id: "swirl", name: "common.swirl" },
  { id: "ripple", name: "common.ripple" },
  { id: "dreamy", name: "common.wave" },
  { id: "offsetslices", name: "common.offsetSlices" },
];

/** The effects that go up, down, left or right. */
export const DIRECTIONAL_TRANSITIONS: ReadonlySet<string> = new Set([
  "directional",
  "directionalwipe",
  "slide",
  "whippan",
  "stretchslide",
  "offsetslices",
]);

/**
 * Counted in seconds, not frames: at 30 frames per second it comes to 120 frames.
 */
export const MAX_TRANSITION_SEC = 4;
