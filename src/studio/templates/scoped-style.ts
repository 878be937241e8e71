type Declaration = string | 0 | false | null | undefined;

export const FILLING = "position:absolute;inset:0";
export const CENTRED_COLUMN =
  "display:flex;flex-direction:column;align-items:center;justify-content:center";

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
