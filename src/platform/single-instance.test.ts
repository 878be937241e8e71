import "../../tests/own-home.ts";
import assert from "node:assert/strict";
import { Socket } from "node:net";
import { test } from "node:test";
import { type Arrival, claimInstance } from "./single-instance.ts";

test("a second copy is heard once, also by Windows' pipes, which no side can end alone", async () => {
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
