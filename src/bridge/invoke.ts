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

/** The fields that say something: absent, empty and false ones are not sent. */
export function given<Fields extends object>(fields: Fields): Partial<Fields> {
  const says = (value: unknown) => Boolean(Array.isArray(value) ? value.length : value);
  const entries = Object.entries(fields).filter(([, value]) => says(value));
  return Object.fromEntries(entries) as Partial<Fields>;
}
