/** A made site for films, on the test's own public web: with a sign-in wall, progress and receipts. */
import { createHash, generateKeyPairSync, sign } from "node:crypto";
import type { IncomingMessage } from "node:http";
import { buffer } from "node:stream/consumers";
import { adapterBundleSignedText } from "../src/browser/adapters/adapter-bundle.ts";
import type { PlatformAdapter } from "../src/browser/adapters/adapter-document.ts";
import { css, find, placeholder, role } from "../src/browser/adapters/parts-of-documents.ts";
import { publish } from "./public-web.ts";

const HOST = "films.example";
const SITE = `https://${HOST}`;
/**
 * Made anew whenever this module is loaded, so a manifest signed here can be checked only with the
 * `siteKey` of the same process. An Ed25519 key in this export ends with its 32 raw bytes, which
 * is why `siteKey` takes the last 32.
 */
const { publicKey, privateKey } = generateKeyPairSync("ed25519");
/** What a studio takes by "TAVREN_UI_PACK_KEY". */
export const siteKey = publicKey
  .export({ format: "der", type: "spki" })
  .subarray(-32)
  .toString("base64");
/**
 * Answered by the second site that `openUploadSite` publishes.
 */
export const manifestUrl = `https://packages.example/manifest.json`;

/** The site gives it as a number. */
export const DRAFT_ID = "7300000000000000001";

/** What the site does next, and what it was sent. */
export const site = {
  /** Changes the title behind the creator's back. */
  changesTitle: false,
  /** Asks for a check in the middle of an upload. */
  checksUpload: false,
  rejects: "",
  /** Takes what is posted, and answers nothing. */
  isSilent: false,
  /** Members sign in with their phones: the page goes on by itself. */
  signsInByPhone: false,
  /** A film is on its way, and waits for this. */
  whenFilmComes() {},
  films: [] as { sha256: string; cover: string }[],
  posts: [] as { kind: string; title: string; text: string; tags: string[]; who: string }[],
};

/**
 * This button is hidden until the film has arrived, so it marks the end of an upload and also
 * serves as the check that a film is there.
 */
const complete = find(css(".replace", "Replace the film"));
const title = find(placeholder("^Title$"));
const story = find(css("#story"));
/**
 * Shared by both receipts and matched to the server below: code 0 is a success, and a refusal has
 * code 7 with its reason in `message`.
 */
const receipt = {
  method: "POST",
  successJsonPath: { path: "code", equals: 0 },
  errorMessageJsonPath: "message",
} as const;

/**
 * Describes the pages and routes further down. Its ids, labels, placeholders and addresses must
 * change together with `UPLOAD` and `openUploadSite`, or the locators and receipts find nothing.
 */
export const document: PlatformAdapter = {
  platform: "made_films",
  adapterVersion: 1,
  allowedDomains: [`*.${HOST}`],
  policy: {
    enabled: true,
    allowedIntents: ["handoff", "draft", "publish"],
    preferredTransport: "auto",
    requiresVisible: false,
    minShellLevel: 12,
    rateLimit: { minIntervalSec: 0, maxPerHour: 100 },
  },
  urls: {
    loginUrl: `${SITE}/login`,
    uploadEntryUrl: `${SITE}/upload`,
    accountHomeUrl: `${SITE}/home`,
  },
  authCheck: {
    loggedInCookieNames: ["member"],
    profileNameLocator: find(css(".name")),
    profileHandleLocator: find(css(".handle")),
  },
  challengeDetectors: [
    { kind: "login_required", urlPattern: "/login" },
    { kind: "captcha_or_verification", locator: find(css("#check")) },
  ],
  forbiddenClicks: [{ namePattern: "Delete", reason: "nothing is deleted" }],
  upload: {
    videoInput: find(css("#film")),
    maxSizeBytes: 1e9,
    acceptedExtensions: [".mp4"],
    uploadingProgressLocator: find(css(".progress")),
    uploadCompleteLocator: complete,
    uploadErrorLocator: find(css(".failed")),
    coverTrigger: find(css("button", "Choose a cover")),
    coverInput: find(css("#cover")),
    coverConfirmButton: find(role("button", "^Use it$")),
  },
  form: {
    title: { locator: title, maxLength: 20 },
    description: { locator: story, maxLength: 200, hashtagMode: "inline-type-enter" },
    visibility: {
      public: find(css("label", "^Everybody$")),
      private: find(css("label", "Only me")),
      friends: find(css("label, .choices", "My friends")),
    },
  },
  consistencyChecks: [
    { field: "videoUploaded", readMode: "elementPresent", locator: complete },
    { field: "title", readMode: "inputValue", locator: title },
    { field: "description", readMode: "textContent", locator: story },
  ],
  submit: {
    draftButton: find(css("button", "^Keep as draft$")),
    publishButton: find(css("button", "^Publish$")),
  },
  receipts: [
    {
      ...receipt,
      intent: "publish",
      urlPattern: `${SITE}/post*`,
      postIdJsonPath: "data.id",
      shareUrlTemplate: `${SITE}/film/{postId}`,
    },
    { ...receipt, intent: "draft", urlPattern: `${SITE}/draft*`, draftIdJsonPath: "data.id" },
  ],
};

/** The site's document as the maker publishes it. */
export function signedManifest(
  version = 1,
  documents: Record<string, unknown> = { made_films: document },
) {
  // The digest is taken from this very string, which is also what is sent. Writing the documents
  // out a second time could change a byte and break the match.
  const payloadJson = JSON.stringify({ publishPlatforms: documents });
  const sha256 = createHash("sha256").update(payloadJson).digest("hex");
  const meta = { version, issuedAt: "2026-12-31", minShellLevel: 12, sha256 };
  // The signature covers the version, dates and digest, and reaches the documents through the
  // digest. Ed25519 takes no separate hash algorithm, hence the null.
  const signature = sign(null, Buffer.from(adapterBundleSignedText(meta)), privateKey);
  return { ...meta, payloadJson, signature: signature.toString("base64") };
}

const LOGIN = `<title>Sign in</title><form method="post" action="/login">
  <input name="name" placeholder="Name"><input name="password" type="password">
  <button>Sign in</button></form>`;

/**
 * Choosing a film shows three steps of progress, 100 ms each, and then posts it. An answer of
 * "check" adds a button and holds the page until it is clicked. A tag counts once Enter is pressed
 * behind it: "Sunset #sea" and Enter gives the tag "sea". Leaving the title field asks the site
 * for another title. The scripts reach elements by their ids as globals, and the doubled backslash
 * is needed for one to survive this template string.
 */
const UPLOAD = `<title>Upload</title>
  <input type="file" id="film" accept="video/mp4"><p class="progress" hidden></p>
  <button class="replace" hidden>Replace the film</button>
  <button onclick="covers.hidden = false">Choose a cover</button>
  <div id="covers" hidden><input type="file" id="cover" accept="image/png"><button
    onclick="used = cover.files[0]; covers.hidden = true">Use it</button></div>
  <input placeholder="Title" id="heading"><div id="story" contenteditable
    style="min-height: 3em; border: 1px solid"></div>
  <div class="choices"><label><input type="radio" name="who" checked>Everybody</label>
  <label><input type="radio" name="who">My friends</label>
  <label><input type="radio" name="who">Only me</label></div>
  <button>Preview</button><button onclick="send('draft')">Keep as draft</button>
  <button onclick="send('post')">Publish</button><button>Delete</button>
  <script>
    let used;
    const tags = [];
    const say = (text) => { const p = document.querySelector(".progress"); p.hidden = false; p.textContent = text; };
    film.onchange = async () => {
      for (const part of [12, 60, 99]) { say("Uploading " + part + " %"); await new Promise((r) => setTimeout(r, 100)); }
      const answer = await (await fetch("/film", { method: "POST", body: film.files[0] })).text();
      while (answer === "check" && !window.checked) {
        if (!document.querySelector("#check"))
          document.body.insertAdjacentHTML("beforeend", '<button id="check" onclick="checked = true; this.remove()">I am a person</button>');
        await new Promise((r) => setTimeout(r, 50));
      }
      document.querySelector(".progress").hidden = true;
      document.querySelector(".replace").hidden = false;
    };
    story.onkeydown = (event) => {
      if (event.key !== "Enter") return;
      event.preventDefault();
      const [, tag] = /#(\\S+)$/.exec(story.textContent) ?? [];
      if (tag) tags.push(tag);
    };
    heading.onblur = () => fetch("/title").then((r) => r.text()).then((text) => { if (text) heading.value = text; });
    async function send(kind) {
      if (used) await fetch("/cover", { method: "POST", body: used });
      const who = document.querySelector(":checked").parentNode.textContent;
      const post = JSON.stringify({ title: heading.value, text: story.textContent, tags, who });
      await (await fetch("/" + kind, { method: "POST", body: post })).json();
      location = "/home";
    }
  </script>`;

const digestOf = (bytes: Buffer) => createHash("sha256").update(bytes).digest("hex");

/**
 * The switches in `site` are read anew at each request, so a test can change them while a studio
 * is using the page.
 */
export function openUploadSite() {
  const isMember = ({ headers }: IncomingMessage) => /member=yes/.test(headers.cookie ?? "");
  publish(HOST, async (request, response) => {
    const { url, method } = request;
    const show = (html: string) => {
      response.setHeader("content-type", "text/html; charset=utf-8");
      response.end(`<!doctype html>${html}`);
    };
    const answer = (body: unknown) => {
      response.setHeader("content-type", "application/json");
      response.end(JSON.stringify(body));
    };
    // After a 303 the browser fetches the new address with GET, even when it had posted a form.
    const lead = (location: string, headers = {}) =>
      response.writeHead(303, { location, ...headers }).end();
    // Called before the body is read, so a test can act while the upload is still under way and
    // `films` does not hold it yet.
    if (url === "/film") site.whenFilmComes();
    const body = method === "POST" ? await buffer(request) : Buffer.alloc(0);
    if (url === "/login" && method === "POST") {
      // The fields of the form are not looked at. `Max-Age` lets the cookie outlast the browser
      // session, and the document's `loggedInCookieNames` looks for its name.
      return lead("/home", { "set-cookie": "member=yes; Max-Age=99999; Path=/; Secure; HttpOnly" });
    }
    if (url === "/login") {
      // Sends the form by itself after half a second, with nothing typed or clicked.
      const phone = `<script>setTimeout(() => document.forms[0].submit(), 500)</script>`;
      return show(LOGIN + (site.signsInByPhone ? phone : ""));
    }
    // All routes below are for members. The sign-in routes have to stay above this line, or
    // visitors would be sent to /login in an endless circle.
    if (!isMember(request)) return lead("/login");
    if (url === "/home")
      return show(`<title>Home</title><p class="name"> Mara </p><p class="handle">@mara</p>`);
    if (url === "/upload") return show(UPLOAD);
    // The page replaces the typed title with any text it gets here, so the title read back differs
    // from the one filled in.
    if (url === "/title") return response.end(site.changesTitle ? "Buy now" : "");
    if (url === "/film") {
      // The cover is filled in later by /cover, which the page sends just before the post itself.
      site.films.push({ sha256: digestOf(body), cover: "" });
      return response.end(site.checksUpload ? "check" : "fine");
    }
    if (url === "/cover") {
      // A cover belongs to the latest film; without one it is dropped and the request still
      // succeeds.
      const film = site.films.at(-1);
      if (film) film.cover = digestOf(body);
      return response.end();
    }
    if (url === "/post" || url === "/draft") {
      // Recorded before the switches are looked at, so posts that are refused or left unanswered
      // are in the list too. The kind is the path without its slash, "draft" or "post".
      site.posts.push({ kind: url.slice(1), ...JSON.parse(body.toString()) });
      // The response is left open, so the page keeps waiting and does not go on to /home.
      if (site.isSilent) return;
      if (site.rejects) return answer({ code: 7, message: site.rejects });
      // Written by hand because the id is beyond what a JavaScript number holds exactly: as a
      // number, 7300000000000000001 would become 7300000000000000000.
      if (url === "/draft") return response.end(`{"code":0,"data":{"id":${DRAFT_ID}}}`);
      // The id is the length of the list, drafts and refused posts included, so a post after one
      // draft gets 2.
      return answer({ code: 0, data: { id: site.posts.length } });
    }
    response.writeHead(404).end();
  });
  // Gives the manifest at any path of this host, signed afresh for each request.
  publish("packages.example", (_request, response) => {
    response.setHeader("content-type", "application/json");
    response.end(JSON.stringify(signedManifest()));
  });
}
