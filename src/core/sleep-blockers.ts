import { powerBlocker } from "../platform/system.ts";
import { scoped } from "./log.ts";

const log = scoped("power");
const blockers = new Map<number, Set<number>>();

/** Keeps the computer awake for an owner, while the display may sleep. */
export function preventSleep(owner: number, reason: string): number {
  const id = powerBlocker.start(reason);
  const held = blockers.get(owner) ?? new Set();
  blockers.set(owner, held.add(id));
  log.info(`start #${id} (${reason}) owner=${owner}`);
  return id;
}

/** Ends a blocker, if it is the owner's. */
export function allowSleep(owner: number, id: number) {
  if (!blockers.get(owner)?.delete(id)) return;
  if (powerBlocker.isStarted(id)) powerBlocker.stop(id);
  log.info(`stop #${id}`);
}

export function releaseAllFor(owner: number) {
  const held = blockers.get(owner);
  blockers.delete(owner);
  for (const id of held ?? []) {
    if (powerBlocker.isStarted(id)) powerBlocker.stop(id);
  }
  if (held?.size) log.info(`released ${held.size} blocker(s) for owner=${owner}`);
}
