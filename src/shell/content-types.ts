import { extname } from "node:path";

const FONT_TYPES: Record<string, string> = {
  ".css": "text/css; charset=utf-8",
  ".woff2": "font/woff2",
  ".woff": "font/woff",
  ".ttf": "font/ttf",
  ".otf": "font/otf",
};

const UI_TYPES: Record<string, string> = {
  ...FONT_TYPES,
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript; charset=utf-8",
  ".mjs": "text/javascript; charset=utf-8",
  ".json": "application/json; charset=utf-8",
  ".map": "application/json; charset=utf-8",
  ".webmanifest": "application/manifest+json",
  ".txt": "text/plain; charset=utf-8",
  ".md": "text/markdown; charset=utf-8",
  ".xml": "application/xml",
  ".svg": "image/svg+xml",
  ".ico": "image/x-icon",
  ".wasm": "application/wasm",
};

/** Fonts and their style sheets; what else lies beside them is only bytes. */
export function fontContentType(name: string): string {
  return FONT_TYPES[extname(name)] ?? "application/octet-stream";
}

/** A file of the editor. Its media are typed by `mimeFor`. */
export function uiContentType(name: string, mimeFor: (name: string) => string): string {
  return UI_TYPES[extname(name).toLowerCase()] ?? mimeFor(name);
}
