import assert from "node:assert/strict";
import test from "node:test";
import { agentTokenSource, readAgentToken } from "./agent-token.ts";

/** A source whose site answers when the test says so. */
function askedSite() {
  const requests: PromiseWithResolvers<Response>[] = [];
  let nowMs = 1_000_000;
  const source = agentTokenSource({
    now: () => nowMs,
    request: () => {
      const request = Promise.withResolvers<Response>();
      requests.push(request);
      return request.promise;
    },
  });
  const token = (secondsLeft: number) => ({
    token: `t${requests.length}`,
    expiresAt: nowMs / 1000 + secondsLeft,
  });
  const answer = (body: object | null, status = 200) =>
    requests.at(-1)?.resolve(Response.json(body, { status }));
  return { source, requests, token, answer, pass: (ms: number) => (nowMs += ms) };
}

test("a token is asked for once, and kept while it is fresh", async () => {
  const { source, requests, token, answer, pass } = askedSite();
  const both = Promise.all([source.get(), source.get()]);
  const first = token(3600);
  answer(first);
  assert.deepEqual(await both, [first, first]);
  pass(59_000);
  assert.deepEqual(await source.get(), first);
  assert.equal(requests.length, 1);

  pass(1000);
  const short = source.get();
  const ending = token(4);
  answer(ending);
  assert.deepEqual(await short, ending);
  const next = source.get();
  assert.equal(requests.length, 3);
  answer(null, 401);
  assert.equal(await next, null);
});

test("after a change of account no earlier answer counts", async () => {
  const { source, token, answer, requests } = askedSite();
  const early = source.get();
  source.drop();
  const late = source.get();
  requests[0]?.resolve(Response.json(token(3600)));
  assert.equal(await early, null);
  const own = token(3600);
  answer(own);
  assert.deepEqual(await late, own);

  source.drop();
  const failing = source.get();
  source.drop();
  answer(null, 500);
  assert.equal(await failing, null);
});

test("a site that gives no token is told from nobody signed in", async () => {
  const { source, answer } = askedSite();
  for (const [body, status, message] of [
    [{}, 503, "no agent token from the site: HTTP 503"],
    [{ token: "t", expiresAt: "soon" }, 200, "no agent token from the site: not a token"],
  ] as const) {
    const asked = source.get();
    answer(body, status);
    await assert.rejects(asked, { message });
  }
});

const part = (text: string) => Buffer.from(text).toString("base64url");
const tokens: [token: string, read: object | null][] = [
  [
    `v1.${part("ü1")}.1800000000.${part("s1")}.sig`,
    { userId: "ü1", sessionId: "s1", expiresAt: 1_800_000_000 },
  ],
  [`v1.${part("u1")}.1800000000.${part("s1")}`, null],
  [`v1..1800000000.${part("s1")}.sig`, null],
  [`v1.${part("u1")}.18.5.${part("s1")}`, null],
  [`v1.${part("u1")}.soon.${part("s1")}.sig`, null],
  ["", null],
];
for (const [token, read] of tokens) {
  test(`agent token "${token}"`, () => assert.deepEqual(readAgentToken(token), read));
}
