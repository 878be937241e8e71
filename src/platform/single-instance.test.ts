/*
 * Claims the place of the running copy several times from this one process. A later claim on a
 * held place gives undefined, and its arguments reach the first claim's callback. Claims under
 * different data folders don't meet.
 */
import assert from "node:assert/strict";
import { Socket } from "node:net";
import { join } from "node:path";
import { test } from "node:test";
import { home } from "../../tests/own-home.ts";
import { type Arrival, type Claim, claimInstance } from "./single-instance.ts";

test("a second copy is heard once, also by Windows' pipes, which no side can end alone", async () => {
  // `end()` on either side here destroys the whole connection 50 ms later. The patch stays on the
  // prototype for the second test too.
  Socket.prototype._final = function (done) {
    setTimeout(() => {
      this.destroy();
      done();
    }, 50);
  };
  const arrivals: Arrival[] = [];
  const first = await claimInstance((arrival) => arrivals.push(arrival));
  assert.equal(await claimInstance(() => {}), undefined);
  assert.deepEqual(arrivals, [{ argv: process.argv, cwd: process.cwd() }]);
  first?.release();
});

test("two users of a computer with Windows each have a studio, which hears only of their own", async (t) => {
  const { platform } = process;
  const cwd = process.cwd();
  t.after(() => {
    Object.defineProperty(process, "platform", { value: platform });
    process.chdir(cwd);
  });
  Object.defineProperty(process, "platform", { value: "win32" });
  process.chdir(home); // a pipe of Windows is a file there
  const heard: string[] = [];
  const claims: (Claim | undefined)[] = [];
  // The third claim meets the lock that ann's first one holds, so her first callback hears it and
  // ben's doesn't.
  for (const user of ["ann", "ben", "ann"]) {
    process.env.APPDATA = join(home, user);
    claims.push(await claimInstance(() => heard.push(user)));
  }
  assert.deepEqual([claims.map(Boolean), heard], [[true, true, false], ["ann"]]);
  for (const claim of claims) claim?.release();
});
