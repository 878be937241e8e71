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
