const FONTS_MS = 8000;

let isHanging = false;

/** A font is only asked for when a text in it first has a place, which may be late in the film. */
export async function fontsLoaded() {
  const ready = document.fonts?.ready; // to tell, the browser lays the page out
  if (isHanging || document.fonts?.status !== "loading") return;
  const tooLate = new Promise((resolve) => setTimeout(resolve, FONTS_MS, "too late"));
  isHanging = (await Promise.race([ready, tooLate]).catch(() => {})) === "too late";
}
