/**
 * How functions and values cross between the bridge's world and the page's. Both worlds hold the
 * same message port: events dispatched on it cross at once, messages posted on it a moment later.
 */

/** A member of the exposed object: a value, a function by its number, or a record of members. */
export type Member =
  { value: unknown } | { function: number } | { record: [name: string, member: Member][] };

/** An argument or a result: functions don't cross, so a number stands for each. */
export type Crossing = { value: unknown } | { function: number };

/** A large array among the arguments: its memory was lent just before, until the call is over. */
export type Argument = Crossing | { lentBytes: number };

/** From page to bridge, as the detail of an event: the answer comes back before it is over. */
export type PageEvent =
  | { call: number; as: number; args: Argument[] }
  | { answered: number; value?: unknown; error?: string }
  | { forget: number };

/** From bridge to page, the answer to a call. For a promise it is a `BridgeMessage` later. */
export type Answer = Crossing | { thrown: string };

/** From bridge to page, in the order sent. */
export type BridgeMessage =
  | { settled: number; result?: Crossing; error?: string }
  | { invoke: number; as: number; args: unknown[] }
  | { forget: number };
