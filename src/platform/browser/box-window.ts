/*
 * Shows a question in a window of its own and resolves to the index of the chosen button. The
 * empty page is loaded first, then its `ask` gets the texts and returns a promise that races
 * against the window's closing. However that ends, the window is destroyed.
 */
import type { Question } from "../dialogs.ts";
import { application } from "../identity.ts";
import { Window } from "./windows.ts";

/** A message box as a small window of our own, where the system has none for us. */
export async function askInWindow(question: Question): Promise<number> {
  const { message, detail = "", buttons, defaultId, cancelId, signal } = question;
  const window = new Window({ width: 480, height: 260 });
  window.page.onReloadRequest = () => {}; // the question would be gone
  // Listens before the page loads, so that a window closed early counts as cancelled too.
  const closed = new Promise<number>((resolve) => window.once("closed", () => resolve(cancelId)));
  const close = () => window.destroy();
  signal?.addEventListener("abort", close);
  try {
    await window.page.loadURL(`data:text/html;charset=utf-8,${encodeURIComponent(PAGE)}`);
    const texts = {
      title: question.title ?? application.name,
      message,
      detail,
      buttons,
      defaultId,
    };
    // JSON is also a valid script literal, so quotes and line breaks in a message can't end the
    // call.
    const answered = window.page.run(`ask(${JSON.stringify(texts)})`) as Promise<number>;
    return await Promise.race([answered, closed]);
  } catch (error) {
    // A window closed or aborted under a running call makes that call fail, which is a cancelled
    // question. If it went before its page was ready, without an abort, the error is passed on.
    const wasOpen = window.page.isReady || signal?.aborted;
    if (window.isDestroyed && wasOpen) return cancelId;
    throw error;
  } finally {
    signal?.removeEventListener("abort", close);
    await window.destroy();
  }
}

/**
 * A button's place in the list is its answer: of "Leave" and "Stay", the second gives 1.
 */
const PAGE = `<!doctype html>
<style>
  body { display: flex; flex-direction: column; height: 100vh; margin: 0; padding: 20px;
    box-sizing: border-box; font: 14px/1.5 system-ui, sans-serif; }
  h1 { margin: 0 0 8px; font-size: 15px; }
  p { flex: 1; margin: 0; overflow: auto; white-space: pre-wrap; }
  div { display: flex; justify-content: flex-end; gap: 8px; padding-top: 12px; }
  button { padding: 6px 14px; font: inherit; }
</style>
<h1></h1><p></p><div></div>
<script>
  function ask({ title, message, detail, buttons, defaultId }) {
    document.title = title;
    document.querySelector("h1").textContent = message;
    document.querySelector("p").textContent = detail;
    return new Promise((resolve) => {
      for (const [id, text] of buttons.entries()) {
        const button = document.createElement("button");
        button.textContent = text;
        button.onclick = () => resolve(id);
        document.querySelector("div").append(button);
        if (id === defaultId) button.focus();
      }
    });
  }
</script>`;
