/** Links write blanks and many letters as figures. A text that is no such link stays as it is. */
export function plainLink(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}
