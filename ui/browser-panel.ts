/*
 * Shows web pages as tabs in a corner of the window and keeps the desktop side informed about
 * them. The form and the desktop's navigation requests both work on the same tab list and on the
 * one tab in front. A page's id, address and title are read back from guest attributes on its
 * view, and a change to these sets off a new report through an observer. Each report also redraws
 * the buttons and the address field, so a single function brings screen and desktop up to date.
 */
import { corner, onSubmit } from "./corner.ts";
import { openedProject } from "./projects.ts";

const { browser } = window.tavrenDesktop;

type Tab = { tabId: string; view: HTMLElement; button: HTMLButtonElement };

const HOME = "about:blank";
const SHOWN_MS = 9000;

/** The web beside a project: agents open pages here too, and read what is shown. */
const section = corner(
  "Browser",
  `<form>
     <button hidden></button><!-- pressed by Enter -->
     <button value="back" class="quiet" title="Back">←</button>
     <button value="forward" class="quiet" title="Forward">→</button>
     <button value="reload" class="quiet" title="Load again">↻</button>
     <input name="address" aria-label="Address" placeholder="films.example" />
     <button value="go">Go</button>
     <button value="new" class="quiet">New tab</button>
     <button value="close" class="quiet">Close tab</button>
   </form>
   <nav role="tablist"></nav>
   <div class="pages"></div>`,
  "web",
);
section.className = "browser-panel";
const address = section.querySelector("input") as HTMLInputElement;
const list = section.querySelector("nav") as HTMLElement;
const pages = section.querySelector(".pages") as HTMLElement;
const tabs: Tab[] = [];
let front: Tab | undefined;

const said = ({ view }: Tab, what: "id" | "address" | "title") =>
  view.getAttribute(`guest-${what}`) ?? "";

function openTab(url: string): Tab {
  const view = document.createElement("web-view");
  view.setAttribute("partition", browser.partition);
  view.setAttribute("src", url);
  const button = document.createElement("button");
  button.role = "tab";
  const tab: Tab = { tabId: crypto.randomUUID(), view, button };
  button.addEventListener("click", () => bringForward(tab));
  // The panel's own changes to src and hidden set this off as well. That can't go round in
  // circles, because tell() writes to the buttons and the address field but never to a view.
  new MutationObserver(() => tell()).observe(view, { attributes: true });
  tabs.push(tab);
  list.append(button);
  pages.append(view);
  bringForward(tab);
  return tab;
}

function bringForward(tab: Tab | undefined) {
  front = tab;
  // Without a tab no view matches, so all of them are hidden.
  for (const { view } of tabs) view.hidden = view !== tab?.view;
  tell();
}

function closeTab(tab: Tab) {
  tabs.splice(tabs.indexOf(tab), 1);
  tab.view.remove();
  tab.button.remove();
  // The closed tab has left the list by now, so the last one that remains comes forward, or none
  // at all after the last tab was closed.
  if (tab === front) bringForward(tabs.at(-1));
  else tell();
}

/** Shows how the tabs stand, and tells the studio. */
function tell() {
  for (const tab of tabs) {
    tab.button.textContent = said(tab, "title") || said(tab, "address") || "New tab";
    tab.button.ariaSelected = String(tab === front);
  }
  const shown = front ? said(front, "address") : "";
  // Whoever is typing an address must not have it overwritten by a page that reports itself
  // meanwhile.
  if (document.activeElement !== address) address.value = shown === HOME ? "" : shown;
  const projectId = openedProject();
  if (!projectId) return;
  // A view that has no id yet is reported with null, as its missing attribute would otherwise
  // count as 0.
  const reported = tabs.map((tab) => ({
    tabId: tab.tabId,
    webContentsId: Number(said(tab, "id")) || null,
    url: said(tab, "address").slice(0, 4000),
    title: said(tab, "title").slice(0, 500),
    active: tab === front,
  }));
  browser.tabs(projectId, reported, true);
}

onSubmit(section, (text, button) => {
  if (button === "close") {
    if (front) closeTab(front);
    return "";
  }
  if (button === "new") openTab(HOME);
  else if (button === "go" || !button) {
    const url = /^[a-z][a-z0-9+.-]*:/i.test(text) ? text : `https://${text}`;
    if (front) front.view.setAttribute("src", url);
    else openTab(url);
  } else front?.view.dispatchEvent(new Event(`go-${button}`));
  return "";
});

browser.onNavigate(async ({ requestId, projectId, url, newTab }) => {
  if (projectId !== openedProject()) {
    browser.navigated(requestId, { error: "no_browser" });
    return;
  }
  const tab = newTab || !front ? openTab(url) : front;
  if (tab === front) tab.view.setAttribute("src", url);
  // A new view gets its id some time after it was added, so this looks every 50 ms, for 9 seconds
  // at most. A tab that has its id already goes through without waiting, and one that never gets
  // it is answered as failed.
  for (const end = Date.now() + SHOWN_MS; !said(tab, "id") && Date.now() < end; ) {
    await new Promise((resolve) => setTimeout(resolve, 50));
  }
  const webContentsId = Number(said(tab, "id"));
  browser.navigated(
    requestId,
    webContentsId ? { tabId: tab.tabId, webContentsId } : { error: "failed" },
  );
});
