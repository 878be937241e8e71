/*
 * Builds a whole HTML document as text, with the style and the logo inside it, so that it loads
 * nothing else.
 */
import { escapeHtml } from "../core/escape-html.ts";
import { application } from "../platform/identity.ts";

/**
 * The first rule needs its weight: the grid display of main would otherwise win over the hidden
 * attribute.
 */
const STYLE = `
[hidden] { display: none !important }
html { color-scheme: dark; height: 100% }
body, main { display: grid; place-content: center; justify-items: center; gap: 16px }
body { min-height: 100%; margin: 0; padding: 24px; box-sizing: border-box; text-align: center;
  background: #111; color: #eee; font: 15px/1.5 system-ui, sans-serif }
h1, p { margin: 0; max-width: 420px; font-size: inherit }
p { color: #aaa }
a, button { padding: 8px 16px; border: 0; border-radius: 8px; background: #eee; color: #111;
  font: inherit; text-decoration: none; cursor: pointer }`;

const LOGO = `<svg width="40" height="40" viewBox="0 0 40 40" aria-hidden="true">
<rect width="40" height="40" rx="10" fill="#eee"/><path d="M15 11l14 9-14 9z" fill="#111"/></svg>`;

/** A page of the application's own, which needs nothing but its own text. */
export function plainPage({ policy, content }: { policy: string; content: string }): string {
  // The policy is escaped for its attribute, but content goes in as HTML, so callers escape their
  // own values. The policy has to allow inline styles, or STYLE has no effect.
  return `<!doctype html><html><head><meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="${escapeHtml(policy)}">
<title>${application.name}</title><style>${STYLE}</style></head>
<body>${LOGO}${content}</body></html>`;
}
