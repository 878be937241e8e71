const { modelStore } = window.tavrenDesktop;

/**
 * The first time, work waits until its model has been fetched: says how far that is, and `after`
 * when it is here. Gives the function that ends it.
 */
export function tellFetching(model: string, after: string, tell: (how: string) => void) {
  let isComing = false;
  const stop = modelStore?.onChange((rows) => {
    const row = rows.find(({ id }) => id === model);
    const wasComing = isComing;
    isComing = row?.state === "downloading";
    const share = (row?.received ?? 0) / (row?.bytes || 1);
    if (isComing) tell(`Its model is fetched first, ${Math.floor(100 * share)} % …`);
    else if (wasComing) tell(after);
  });
  return () => stop?.();
}

/** Why work came to nothing: where its models are missing, that leads to them. */
export async function whyNot(models: string[], otherwise: string): Promise<string | Node> {
  const rows = (await modelStore?.list()) ?? [];
  const isMissing = ({ id, state }: (typeof rows)[number]) =>
    models.includes(id) && state !== "installed" && state !== "shipped";
  if (!rows.some(isMissing)) return otherwise;
  const way = Object.assign(document.createElement("button"), { textContent: "Models" });
  way.addEventListener("click", () => {
    const list = document.querySelector(".models details") as HTMLDetailsElement;
    list.open = true;
    list.scrollIntoView();
    for (const id of models) list.querySelector<HTMLElement>(`[data-id="${id}"] button`)?.focus();
  });
  const text = document.createElement("span");
  text.append("Its model isn't on this computer yet. You can fetch it here: ", way);
  return text;
}
