type Declaration = string | 0 | false | null | undefined;

export const FILLING = "position:absolute;inset:0";
export const CENTRED_COLUMN =
  "display:flex;flex-direction:column;align-items:center;justify-content:center;text-align:center";
/**
 * Lines end where their writer ended them, and else where words or phrases do. What is wider than its place
 * goes on in the next line: it would be cut off at the canvas.
 */
export const LINES = "white-space:pre-line;overflow-wrap:anywhere;word-break:keep-all";

/** A style element whose rules hold only inside the graphic with this id. */
export function scopedStyle(
  id: string,
  rules: readonly (readonly [selector: string, ...Declaration[]])[],
): string {
  const lines = rules.map(
    ([selector, ...declarations]) =>
      `#${id} ${selector}{${declarations.filter(Boolean).join(";")}}`,
  );
  return `<style>\n${lines.join("\n")}\n</style>`;
}
