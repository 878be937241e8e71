/** An overlay's document that shows its time as bars: a bit of the frame's number each. */
export const BITS = 8;
export const BAR_PX = 20;

/** `pose` is what else the document does for a time, in its own words. */
export function overlayPage({ pose = "", more = "" } = {}): string {
  const bars = Array.from({ length: BITS }, (_, i) => `<i style="left: ${i * BAR_PX}px"></i>`);
  return `<!doctype html><html><head><style>
    body { margin: 0 } i, b { position: absolute; top: 0; width: ${BAR_PX}px; height: 20px }
    b { top: 40px; width: 40px; background: rgb(200 100 50 / 50%) }
  </style></head><body><div id="root">
    <div data-composition-id="vid" style="position: absolute; width: 9999px; height: 9999px" id="vidEl"></div>
    <div data-composition-id="number">${bars.join("")}</div>
    <div data-composition-id="half"><b></b></div>${more}
  </div><script>
    const bars = document.querySelectorAll("i");
    const draw = (number) => bars.forEach((bar, bit) => {
      bar.style.background = (number >> bit) & 1 ? "white" : "black";
    });
    window.__hfPreview = { async seekTimelines(t) { let n = Math.round(t * 30); ${pose}; draw(n); } };
  </script></body></html>`;
}

/** The pixel at a place of a frame that is this wide. */
export function pixelAt(rgba: Uint8Array, width: number, x: number, y: number): number[] {
  return [...rgba.subarray((y * width + x) * 4, (y * width + x + 1) * 4)];
}

/** The number that a frame shows; the page may be drawn at another size. */
export function numberIn(rgba: Uint8Array, width: number, scale = 1): number {
  let number = 0;
  for (let bit = 0; bit < BITS; bit++) {
    const [red = 0, , , alpha] = pixelAt(rgba, width, (bit + 0.5) * BAR_PX * scale, 10 * scale);
    if (alpha !== 255) return Number.NaN;
    if (red > 127) number += 1 << bit;
  }
  return number;
}
