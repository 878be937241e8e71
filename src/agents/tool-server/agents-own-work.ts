/**
 * Picks out tool calls that would pay for work the agent can do itself, and gives the text that
 * tells it how to go on instead. The decision rests on the tool's name and one argument: mode for
 * inspect_media, generate for apply_component. Null means that there is nothing to say in place of
 * the call.
 */
const LOOK_AT_PICTURES =
  "On Tavren Desktop you look at a picture yourself, so nothing is described for you and nothing was charged. Open the image file in the project folder with your own file tools, or pass it to read_footage.";
const LOOK_AT_FOOTAGE =
  "On Tavren Desktop you look at footage yourself, so nothing is described or reviewed for you and nothing was charged. read_footage gives a sheet of pictures across each source with its shot changes and pauses; find_frames finds moments from a description; inspect_media geometry gives cuts, subject tracks and safe regions; inspect_media brief then labels keeps your own reading of sample frames.";
const WRITE_COMPONENT =
  "On Tavren Desktop you write the component yourself, so nothing was generated and nothing was charged. Call compose_component for the contract, write the component, and pass it to apply_component as raw; a lint rejection lists exactly what to fix.";

/**
 * Keys are unknown so that an unchecked mode can be looked up as it came; a missing or odd one
 * finds nothing.
 */
const BY_MODE = new Map<unknown, string>([
  ["frames", LOOK_AT_PICTURES],
  ["semantic", LOOK_AT_FOOTAGE],
  ["editorial", LOOK_AT_FOOTAGE],
  ["question", LOOK_AT_FOOTAGE],
]);

/** What to do in place of a call that would pay for an agent's own abilities; null for all others. */
export function agentsOwnWork(name: string, args: Record<string, unknown>): string | null {
  // For example, mode "frames" gives the picture text, while "geometry" gives null.
  if (name === "inspect_media") return BY_MODE.get(args.mode) ?? null;
  return name === "apply_component" && args.generate === true ? WRITE_COMPONENT : null;
}
