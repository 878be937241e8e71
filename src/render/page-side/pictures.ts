const LATE_MS = 8000;
const IN_STYLE = /url\((["']?)(.+?)\1\)/g;

const inStyles = new Set<string>();
let isHanging = false;

/** Many pages change a picture, or seek in a film, for a frame and don't wait until it can be seen. */
export async function picturesLoaded() {
  if (isHanging) return;
  const pictures = [...document.images].filter((one) => !one.complete && one.loading !== "lazy");
  for (const element of document.querySelectorAll('[style*="url("]')) {
    for (const [, , src = ""] of element.getAttribute("style")?.matchAll(IN_STYLE) ?? []) {
      if (inStyles.has(src)) continue;
      inStyles.add(src);
      pictures.push(Object.assign(new Image(), { src }));
    }
  }
  const films = [...document.querySelectorAll("video")].filter(({ seeking }) => seeking);
  const waits = [
    ...pictures.map((one) => one.decode().catch(() => {})),
    ...films.map((one) => new Promise((resolve) => one.addEventListener("seeked", resolve))),
  ];
  if (waits.length === 0) return;
  const tooLate = new Promise((resolve) => setTimeout(resolve, LATE_MS, "too late"));
  isHanging = (await Promise.race([Promise.all(waits), tooLate])) === "too late";
}
