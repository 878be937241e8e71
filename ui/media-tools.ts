/*
 * Lets a caller list media, look up their content and store colour looks in a project. Each
 * function takes the project's id and plain data, and works on the timeline through `readTimeline`
 * and `changeTimeline`. `takeLut` also writes a file, before the timeline is changed to name it.
 */
import { parseCube } from "../src/studio/color/cube-lut.ts";
import { type Asset, changeTimeline, readTimeline } from "./timeline.ts";

const { projects } = window.tavrenDesktop;

export type Identity = Omit<Asset, "assetId" | "contentSig"> & { id: string; localSig?: string };

/** Lists media in the project. What it knows of one already stays where it isn't told anew. */
export async function registerMedia(
  projectId: string,
  { assets = [] }: { assets?: Identity[] },
): Promise<unknown> {
  const told = assets.map(({ id: assetId, localSig = "", ...about }) => {
    return { ...about, assetId, contentSig: localSig, sig: localSig };
  });
  await changeTimeline(projectId, (timeline) => {
    const listed = timeline.context?.localAssets ?? [];
    const added = told.map((one) => {
      const known = listed.find(({ assetId }) => assetId === one.assetId);
      // Later parts win: the current time is only for media without a date, and what is told now
      // goes over what was known.
      return { createdAt: Date.now(), ...known, ...one };
    });
    const ids = new Set(added.map(({ assetId }) => assetId));
    // Entries told anew are taken out here, so an id already listed is replaced and moves to the
    // front.
    const others = listed.filter(({ assetId }) => !ids.has(assetId));
    return { ...timeline, context: { ...timeline.context, localAssets: [...added, ...others] } };
  });
  return { assetIds: told.map(({ assetId }) => assetId) };
}

/** Says by which content the files of some media are found. */
export async function findMedia(projectId: string, { ids = [] }: { ids?: string[] }) {
  const listed = (await readTimeline(projectId))?.context?.localAssets ?? [];
  const media = ids.map((id) => {
    const asset = listed.find(({ assetId }) => assetId === id);
    if (!asset) return { id, missing: true };
    const { contentSig, label, kind, url } = asset;
    // The address itself isn't handed out, only that there is one.
    return { id, label, kind, ...(contentSig && { contentSig }), ...(url && { remote: true }) };
  });
  return { media };
}

/** Makes a colour look the project's own. */
export async function takeLut(projectId: string, { name = "", text = "" }) {
  try {
    const { size, title } = parseCube(text);
    const file = await projects.writeLut(projectId, name, text);
    // The text has been parsed by now, so one that `parseCube` throws on is never written.
    if (!file) return { error: "the project has no folder" };
    const label = title || name.replace(/\.cube$/i, "");
    const known = (await readTimeline(projectId))?.comp.luts?.find((one) => one.file === file);
    // A look written to the same file keeps its `ref`, so what points to it finds the new version.
    // The old entry is filtered out below.
    const ref = known?.ref ?? `lut:${crypto.randomUUID().slice(0, 8)}`;
    const lut = { ref, label, size, file };
    await changeTimeline(projectId, (timeline) => {
      const others = (timeline.comp.luts ?? []).filter((one) => one.file !== file);
      return { ...timeline, comp: { ...timeline.comp, luts: [...others, lut] } };
    });
    return lut;
  } catch (error) {
    return { error: (error as Error).message };
  }
}
