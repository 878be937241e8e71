/**
 * Puts a style and a script into the editor's page so that only the overlay is painted, on a
 * transparent ground. Where the output differs in size, #root is stretched from its top left
 * corner, each axis by itself: 320x180 to 640x540 gives scale(2, 3).
 */
type Spec = {
  html: string;
  width: number;
  height: number;
  outputWidth: number;
  outputHeight: number;
  css?: string | undefined;
};

const SMALLEST_SCALING = 0.000001;

/** Makes the editor's document one that shows the overlay alone, at the size of the frames. */
export function prepareOverlayHtml({ html, css, ...size }: Spec): string {
  const { width, height, outputWidth, outputHeight } = size;
  // A width or height of 0 would make the scale infinite, so that axis stays at 1.
  const sx = width > 0 ? outputWidth / width : 1;
  const sy = height > 0 ? outputHeight / height : 1;
  const isScaled = Math.abs(sx - 1) > SMALLEST_SCALING || Math.abs(sy - 1) > SMALLEST_SCALING;
  const clear = "background: transparent !important;";
  const rules = [
    ...(isScaled
      ? [
          `html, body { width: ${outputWidth}px !important; height: ${outputHeight}px !important; overflow: hidden !important; ${clear} }`,
          `#root { transform: scale(${sx}, ${sy}); transform-origin: 0 0; ${clear} }`,
        ]
      : [`html, body, #root { ${clear} }`]),
    "#vidEl, #vidBlur, .hf-native-visual { opacity: 0 !important; visibility: hidden !important; }",
    '[data-hf-layer-hide="1"] { opacity: 0 !important; visibility: hidden !important; pointer-events: none !important; }',
    '[data-hf-layer-hide="1"] * { visibility: hidden !important; }',
    ...(css === undefined ? [] : [`${css}\n`]),
  ];
  const patch = `<style data-hf-overlay-capture="1">${rules.join("\n")}</style><script>window.__hfExportStatic = true;</script>`;
  // Without a closing head tag indexOf gives -1, and the patch goes to the very start.
  const at = Math.max(0, html.indexOf("</head>"));
  return html.slice(0, at) + patch + html.slice(at);
}
