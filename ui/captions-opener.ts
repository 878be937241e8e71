import { corner } from "./corner.ts";

/** Only who wants to see graphics loads what draws and moves them. */
const opener = corner("Captions and graphics", '<button name="graphics">Open</button>');
opener.querySelector("button")?.addEventListener("click", async () => {
  const script = "/captions.js";
  await import(script);
  opener.remove();
});
