import type { Studio } from "./studio.ts";

/** What an agent waits for an answer to. It need not come last: which tool asks may be told after it. */
export const OPEN_CARD = ".card:has(button)";

/** Does in a part of the page what a creator does there, and waits for what it shows. */
export function hands(studio: Studio, part: string) {
  const inPart = (selector: string) =>
    `document.querySelector(${JSON.stringify(`${part} ${selector}`)})`;
  return {
    async type(field: string, text: string) {
      await studio.run(`{
        const field = ${inPart(`[name=${field}]`)};
        field.value = ${JSON.stringify(text)};
        for (const event of ["input", "change"]) field.dispatchEvent(new Event(event, { bubbles: true }));
      }`);
    },
    async click(selector: string) {
      await studio.until(`${inPart(selector)}?.checkVisibility()`);
      // Some parts of the page show their contents only in sight.
      await studio.run(`${inPart(selector)}.scrollIntoView({ block: "center" })`);
      await studio.run(`${inPart(selector)}.click()`);
    },
    /** Other parts may have a button of this name, too. */
    async press(label: string) {
      const all = `["button", ${JSON.stringify(`${part} button`)}].flatMap((one) => [...document.querySelectorAll(one)])`;
      const found = `${all}.findLast((one) => one.textContent === "${label}")`;
      await studio.until(`Boolean(${found})`);
      await studio.run(`${found}.click()`);
    },
    shows: (selector: string, text: string) =>
      studio.until(`(({ value, textContent }) => (value || textContent).includes(${JSON.stringify(text)}))
        (${inPart(selector)})`),
  };
}

/** Makes a project on the plain editor page, which then has it open. */
export async function makeProject(studio: Studio, title: string) {
  await studio.until("document.querySelectorAll('section').length > 0");
  await studio.run(`{
    document.querySelector("[name=title]").value = ${JSON.stringify(title)};
    document.querySelector("form ~ output").textContent = "";
    document.querySelector("form button").click();
  }`);
  // Until then a further one would be taken for a double click.
  await studio.until(`document.querySelector("form ~ output").textContent !== ""`);
}

/** Has the stand-in agent of the open project use a tool, and gives what it was told. */
export function toolHands(studio: Studio) {
  const { type, click } = hands(studio, ".agents");
  const said = "[...document.querySelectorAll('.agents .agent')]";
  return async (name: string, args: object = {}) => {
    const before = Number(await studio.run(`${said}.length`));
    await type("message", `call ${name} ${JSON.stringify(args)}`);
    await click("[value=send]");
    await studio.until(`${said}.length > ${before}`);
    await studio.until("document.querySelector('.agents [value=send]').checkVisibility()");
    const text = String(await studio.run(`${said}.at(-1).textContent`));
    return text.startsWith("{") ? JSON.parse(text) : text;
  };
}
