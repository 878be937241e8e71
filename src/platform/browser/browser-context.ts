import type { Protocol } from "devtools-protocol";
import type { Browser } from "./browser.ts";
import { noteGone } from "./debugger-pipe.ts";
import type { NamedSession } from "./named-session.ts";
import { guardPart } from "./page-guard.ts";
import { logIn } from "./proxy-login.ts";
import { refuseWindow } from "./refused-windows.ts";
import { defaultSession, PERMISSIONS, resume, type Target } from "./session.ts";
import { SessionCookies } from "./session-cookies.ts";

type Opened = {
  browser: Browser;
  browserContextId: string;
  /** It has the credentials for the proxy's tunnels, which it asks for once. */
  isLoggedIn?: boolean;
};

/**
 * A named session's part of the application's own browser, with cookies and storage that no other page
 * has, and the session's own way to everything. When that browser ends, it begins anew with the next.
 */
export class BrowserContext {
  readonly cookies = new SessionCookies({
    jar: () => this.#open(),
    openJar: async () => this.#opened,
  });
  #session: NamedSession;
  #opened: Promise<Opened> | undefined;
  /** A window that stays minimised and has the pages as its tabs. */
  #carrier: Promise<Target> | undefined;

  constructor(session: NamedSession) {
    this.#session = session;
  }

  /** What its pages call themselves to sites. */
  async userAgent(): Promise<string> {
    return (await this.#open()).browser.userAgent;
  }

  /** Opens a page that nobody sees on an empty document, where it can be prepared. */
  async openPage(): Promise<Target> {
    this.#carrier ??= this.#openCarrier();
    await this.#carrier;
    return this.#createPage({ background: true });
  }

  #open(): Promise<Opened> {
    if (!this.#opened) {
      const opened = this.#create();
      this.#opened = opened;
      const forget = () => {
        if (this.#opened === opened) this.#opened = undefined;
      };
      opened.then(({ browser }) => browser.root.ended.then(forget), forget);
    }
    return this.#opened;
  }

  async #create(): Promise<Opened> {
    const [{ browser }, proxy] = await Promise.all([
      defaultSession.start(),
      this.#session.network(),
    ]);
    const { root } = browser;
    const { browserContextId } = await root.call("Target.createBrowserContext", proxy.context);
    defaultSession.leave(browserContextId, (target) => {
      this.#meet(target, browser).catch(noteGone);
    });
    const refusals = Object.keys(PERMISSIONS).map((name) =>
      root.call("Browser.setPermission", {
        permission: { name },
        setting: "denied",
        browserContextId,
      }),
    );
    await Promise.all([
      ...refusals.map((refused) => refused.catch(noteGone)),
      root.call("Browser.setDownloadBehavior", { behavior: "deny", browserContextId }),
    ]);
    return { browser, browserContextId };
  }

  /** What its pages have started: windows, which they don't get, and workers that they share. */
  async #meet(target: Target, { connection }: Browser) {
    const closeTarget = (id: string) => defaultSession.closeTarget(id);
    if (target.info.type === "page") return refuseWindow({ closeTarget }, target, () => undefined);
    await guardPart(target.debugger, {
      session: this.#session,
      proxy: await this.#session.network(),
      connection,
      mayBecome: () => true,
      close: () => void closeTarget(target.info.targetId),
    });
  }

  /** Its own page stays empty: the one in front is slowed down while it is minimised. */
  #openCarrier(): Promise<Target> {
    const open = async () => {
      const minimized = { newWindow: true, background: true, windowState: "minimized" } as const;
      const [opened, target] = await Promise.all([this.#open(), this.#createPage(minimized)]);
      resume(target);
      if (!opened.isLoggedIn) {
        await logIn(target.debugger, target.info.url, await this.#session.network());
      }
      opened.isLoggedIn = true;
      return target;
    };
    const carrier = open();
    const forget = () => {
      if (this.#carrier === carrier) this.#carrier = undefined;
    };
    carrier.then((target) => target.debugger.ended.then(forget), forget);
    return carrier;
  }

  async #createPage(how: Omit<Protocol.Target.CreateTargetRequest, "url">): Promise<Target> {
    const [{ browserContextId }, proxy] = await Promise.all([
      this.#open(),
      this.#session.network(),
    ]);
    return defaultSession.createPage({ ...how, browserContextId }, proxy);
  }
}
