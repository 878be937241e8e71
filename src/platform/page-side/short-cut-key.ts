/** The key that a short cut names: keyboards of other alphabets have its letter at the same place. */
export function shortCutKey({ key, code }: KeyboardEvent): string {
  const [, letter = key] = (!/^[a-z]$/i.test(key) && /^Key(.)$/.exec(code)) || [];
  return letter.toLowerCase();
}
