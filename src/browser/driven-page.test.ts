import assert from "node:assert/strict";
import { createHash, randomBytes } from "node:crypto";
import { readFile, writeFile } from "node:fs/promises";
import type { IncomingHttpHeaders } from "node:http";
import { join } from "node:path";
import { buffer } from "node:stream/consumers";
import { after, test } from "node:test";
import { browserProgram } from "../../tests/browser-program.ts";
import { until } from "../../tests/processes.ts";
import { home, publish } from "../../tests/public-web.ts";
import { closeNamedSessions } from "../platform/browser/named-session.ts";
import { defaultSession } from "../platform/browser/session.ts";
import { Window } from "../platform/browser/windows.ts";
import type { BrowserTarget, TargetInit } from "./tools/browser-target.ts";
import { createCdpController } from "./tools/target-controller.ts";

const KEYBOARD = Array.from({ length: 95 }, (_, at) => String.fromCharCode(32 + at)).join("");
const FORM = `<input aria-label="Title"><textarea aria-label="Story">old</textarea>
  <select aria-label="Who"><option>Everybody<option>Friends</select>
  <input type="file" hidden id="film"><button onclick="film.click()">Choose a film</button>
  <button onclick="send()">Send</button>
  <script>
    const events = [];
    for (const kind of ["keydown", "click"])
      addEventListener(kind, ({ isTrusted, target }) => events.push(isTrusted || target.id === "film"));
    async function send() {
      const [title, story, who] = document.querySelectorAll("input, textarea, select");
      await fetch("/film", { method: "POST", body: film.files[0] });
      const typed = events.every(Boolean);
      const body = JSON.stringify({ title: title.value, story: story.value, who: who.value, typed });
      await fetch("/form", { method: "POST", body });
      document.title = "sent";
    }
  </script>`;

type Sent = { url: string; body: Buffer; headers: IncomingHttpHeaders };
const sent: Sent[] = [];
const file = randomBytes(100_000);
const digestOf = (bytes: Buffer) => createHash("sha256").update(bytes).digest("hex");

/** Each frame holds another one of the other site. */
for (const [host, other] of [
  ["studio.example", "films.example"],
  ["films.example", "studio.example"],
] as const) {
  publish(host, async (request, response) => {
    const { url = "", method, headers } = request;
    if (method === "POST") sent.push({ url, headers, body: await buffer(request) });
    if (url === "/file") {
      sent.push({ url, headers, body: Buffer.alloc(0) });
      response.setHeader("content-disposition", "attachment; filename=film.bin");
      return response.end(file);
    }
    response.setHeader("content-type", "text/html");
    response.setHeader("set-cookie", "known=yes");
    const depth = Number(url.slice(1));
    const frame = `<iframe src="http://${other}/${depth + 1}" width="90%" height="80%"></iframe>`;
    response.end(`<!doctype html><title>${host}</title><style>html, body { height: 95% }</style>
      <h1>Level ${depth}</h1>${depth === 0 ? `<a href="/file">Save the film</a>` : ""}
      ${depth === 5 ? FORM : frame}`);
  });
}

const controller = createCdpController();
const surface = {} as TargetInit["surface"];
const profile = { tier: "ephemeral-public", projectId: "p" } as const;
const init = { profile, surface, uploadDeps: { scratchRoots: [home] } };
after(async () => {
  await controller.disposeAll();
  await closeNamedSessions();
  await defaultSession.close();
});

const launch = (preferWebSocketFallback: boolean) => () =>
  controller.launchOrAttachExternalChrome({
    ...init,
    userDataDir: join(home, `profile-${preferWebSocketFallback}`),
    executablePath: browserProgram(home),
    windowMode: "headless-new",
    preferWebSocketFallback,
  });
const openHidden = () => {
  const { page } = new Window({ hidden: true, width: 1440, height: 900 });
  return controller.attachPageContents(page, init);
};

const kinds: [string, () => Promise<BrowserTarget>][] = [
  ["over a pipe", launch(false)],
  ["over a port", launch(true)],
  ["inside the application", openHidden],
];
for (const [where, open] of kinds) {
  test(`a page driven ${where}: a form deep in frames of two sites`, async () => {
    sent.length = 0;
    await using stack = new AsyncDisposableStack();
    const target = stack.adopt(await open(), (one) => one.close());
    const { cdp, aria, input, uploads, network } = target;
    const reached = await cdp.navigate("http://studio.example/0");
    assert.deepEqual([reached.url, reached.status], ["http://studio.example/0", 200]);

    await until(async () => (await aria.capture()).tree.includes('"Send"'));
    const { tree: outline } = await aria.capture(); // the first may be of a document that was just coming
    const refOf = (name: string) =>
      new RegExp(`"${name}".* \\[(@\\S+)\\]`).exec(outline)?.[1] ?? "";
    const element = (name: string) => ({ ref: refOf(name) });
    assert.match(refOf("Title"), /^@s\d+:f5_e\d+$/);
    await input.type(element("Title"), KEYBOARD, { delayMs: 0 });
    await input.fill(element("Story"), "Es war einmal …\n好");
    assert.deepEqual(await input.selectOption(element("Who"), ["Friends"]), ["Friends"]);
    const film = join(home, "film.mp4");
    await writeFile(film, file);
    const context = { projectId: "p", sessionId: "s" };
    await uploads.setFiles(element("Choose a film"), [{ scratchPath: film }], context);
    const answered = network.waitForResponse({ urlPattern: "http://films.example/form" });
    await input.click(element("Send"));
    const { requestPostData } = await answered;
    const form = { title: KEYBOARD, story: "Es war einmal …\n好", who: "Friends", typed: true };
    assert.deepEqual(JSON.parse(requestPostData ?? ""), form);
    const [posted] = sent;
    assert.equal(posted?.url, "/film");
    assert.equal(digestOf(posted?.body ?? file.subarray(1)), digestOf(file));

    const place = join(home, "saved", `${where}.bin`);
    const save = () => input.click(element("Save the film"));
    const captured = await network.captureBrowserDownload(place, save);
    assert.deepEqual([captured.sha256, captured.bytes], [digestOf(file), file.length]);
    assert.deepEqual(await readFile(place), file);
    const saved = await network.downloadUrl("http://studio.example/file", place);
    assert.equal(saved.sha256, digestOf(file));
    const asked = sent.at(-1)?.headers;
    assert.match(`${asked?.cookie} ${asked?.["user-agent"]}`, /^known=yes Mozilla.*Chrome/);
  });
}
