import assert from "node:assert/strict";
import test from "node:test";
import type { CookieChange } from "../../platform/browser/session-cookies.ts";
import { signedInAgentToken } from "./signed-in-token.ts";

test("a sign-in that the site renews while it is asked goes on", async () => {
  const token = { token: "t", expiresAt: Date.now() / 1000 + 3600 };
  const answers = [Promise.withResolvers<Response>(), Promise.withResolvers<Response>()];
  const asked = answers.values();
  let tell = (_change: CookieChange) => {};
  const source = signedInAgentToken({
    siteOrigin: "https://studio.example",
    // A third request finds no answer left and fails, so the last `get` must be served with the
    // token already held.
    fetch: async () => asked.next().value?.promise ?? assert.fail("asked too often"),
    cookies: {
      onChanged(listener) {
        tell = listener;
        return () => {};
      },
    },
  });
  const got = source.get();
  // The order matters: the change falls after the first request and before any answer.
  tell({ name: "app.session_token", domain: ".studio.example", removed: false });
  for (const { resolve } of answers) resolve(Response.json(token));
  assert.deepEqual(await got, token);
  assert.deepEqual(await source.get(), token);
});
