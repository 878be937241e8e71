/** A family's name for CSS. Inside a style element, a "<" as such could end the element. */
export function quotedFamily(family: string): string {
  return `"${family.replace(/[\\"]/g, "\\$&").replaceAll("<", "\\3c ")}"`;
}
