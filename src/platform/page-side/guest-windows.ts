import { afterAll } from "./after-page.ts";

/**
 * Runs in the documents of outside sites, in their own world. What they would open as a tab becomes a window
 * of its own: the browser's only window with tabs holds the pages that nobody shall see.
 */
const asWindow = (features = "") => `width=520,height=760,${features},popup`;
const { open } = window;

/** During such a press the browser makes a tab of every window, whatever is asked for. */
const wantsTab = (event: Event | undefined) =>
  event instanceof MouseEvent && (event.button === 1 || event.ctrlKey || event.metaKey);

window.open = new Proxy(open, {
  apply(_, self, [url, name, features]) {
    const openIt = () => open.call(self, url, name, asWindow(features));
    if (!wantsTab(window.event)) return openIt();
    setTimeout(openIt);
    return null;
  },
});

const isElsewhere = (target: string) => target !== "" && !/^_(self|parent|top)$/i.test(target);
/** What a document says for all of its links and forms. */
const usual = () => document.querySelector<HTMLBaseElement>("base[target]")?.target ?? "";

function follow(event: MouseEvent) {
  if (event.defaultPrevented || event.button === 2) return;
  const link = event
    .composedPath()
    .find((node) => node instanceof HTMLAnchorElement || node instanceof HTMLAreaElement);
  if (!link || !/^(https?|blob):$/.test(link.protocol) || link.hasAttribute("download")) return;
  if (link.isContentEditable) return; // a press there is for its text
  const isByUser = wantsTab(event) || event.shiftKey;
  const target = isByUser ? "_blank" : link.target || usual();
  if (!isElsewhere(target)) return;
  event.preventDefault();
  const says = (word: string) => link.relList.contains(word);
  const isApart = says("noopener") || (target.toLowerCase() === "_blank" && !says("opener"));
  const rel = says("noreferrer") ? "noreferrer" : isApart ? "noopener" : "";
  const { href } = link;
  const openIt = () => open.call(window, href, target, asWindow(rel));
  if (isByUser) setTimeout(openIt);
  else openIt();
}
for (const kind of ["click", "auxclick"] as const) afterAll(kind, follow);

const { click } = HTMLElement.prototype;
HTMLElement.prototype.click = new Proxy(click, {
  apply(_, element) {
    // The window hears nothing of a link that a script has made and put nowhere.
    const isLoose = element instanceof HTMLAnchorElement && !element.isConnected;
    if (isLoose) element.addEventListener("click", follow, { once: true });
    click.call(element);
  },
});

afterAll("submit", ({ defaultPrevented, target: form, submitter }) => {
  if (!defaultPrevented && form instanceof HTMLFormElement) openFor(form, submitter);
});
const { submit } = HTMLFormElement.prototype;
HTMLFormElement.prototype.submit = new Proxy(submit, {
  apply(_, form) {
    if (form instanceof HTMLFormElement) openFor(form);
    submit.call(form);
  },
});

/** Opens the window that a form is about to be sent into. */
function openFor(form: HTMLFormElement, submitter?: HTMLElement | null) {
  const target = submitter?.getAttribute("formtarget") || form.getAttribute("target") || usual();
  if (!isElsewhere(target)) return;
  const name = target.toLowerCase() === "_blank" ? `w${Math.random()}` : target;
  open.call(window, "", name, asWindow());
  const sender = submitter?.hasAttribute("formtarget") ? submitter : form;
  const attribute = sender === form ? "target" : "formtarget";
  const before = sender.getAttribute(attribute);
  sender.setAttribute(attribute, name);
  setTimeout(() => {
    if (before === null) sender.removeAttribute(attribute);
    else sender.setAttribute(attribute, before);
  });
}
