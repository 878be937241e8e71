/** Bundles what runs in the browser into one script, which takes `given` as its constants. */
export async function bundle(file: string, given: Record<string, unknown> = {}): Promise<string> {
  const { build } = await import("esbuild"); // what starts first does without it
  const define = Object.entries(given).map(([name, value]) => [name, JSON.stringify(value)]);
  const { outputFiles } = await build({
    entryPoints: [file],
    bundle: true,
    write: false,
    format: "iife",
    target: "es2024",
    charset: "utf8",
    logLevel: "silent",
    define: Object.fromEntries(define),
  });
  return outputFiles[0]?.text ?? "";
}
