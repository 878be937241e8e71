import type { cut } from "./cut.ts";

const loaded = new Map<string, Promise<void>>();

/** The larger parts of the page come by themselves, once. */
export function load(name: string): Promise<void> {
  const known = loaded.get(name);
  if (known) return known;
  const script = Object.assign(document.createElement("script"), { type: "module" });
  const loading = new Promise<void>((resolve, reject) => {
    script.onload = () => resolve();
    script.onerror = () => reject(new Error(`this page could not load its ${name}`));
  });
  loading.catch(() => loaded.delete(name)); // the next one tries again
  loaded.set(name, loading);
  script.src = `/${name}.js`;
  document.head.append(script);
  return loading;
}

/** What draws the timeline is large, and comes when it is first asked for. */
export async function cutDrawer() {
  const page = window as unknown as { cut: typeof cut };
  if (!page.cut) await load("cut");
  return page.cut;
}
