import type { Answer } from "../core/answers/answers.ts";
import type { Invocation, Sent } from "../core/payloads/payloads.ts";
import * as world from "../platform/page-side/bridge-world.ts";

type Payload<Channel extends Invocation> =
  undefined extends Sent<Channel> ? [payload?: Sent<Channel>] : [payload: Sent<Channel>];

/** Asks the main process and waits for its answer. */
export const invoke = world.invoke as <Channel extends Invocation>(
  channel: Channel,
  ...payload: Payload<Channel>
) => Promise<Answer<Channel>>;

/** For members whose caller does not wait, and could do nothing about a failure. */
export function forget<Channel extends Invocation>(channel: Channel, ...payload: Payload<Channel>) {
  invoke(channel, ...payload).catch(() => {});
}
