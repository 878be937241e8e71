/** JSON for agents. Texts are cut to a length, and some agents can't read one with half an emoji in it. */
export function jsonText(value: unknown): string {
  return JSON.stringify(value, (_name, part) =>
    typeof part === "string" ? part.toWellFormed() : part,
  );
}
