import { cutDrawer } from "./load.ts";
import { type Asset, changeTimeline, readTimeline } from "./timeline.ts";

const AT_ONCE = 8;

/** Looks into media: clips are cut by how long they are, how large, and whether they have sound. */
export async function learn(assets: Asset[]) {
  for (let at = 0; at < assets.length; at += AT_ONCE) {
    await Promise.all(assets.slice(at, at + AT_ONCE).map(lookInto));
  }
}

async function lookInto(asset: Asset) {
  const { contentSig: sig } = asset;
  if (!sig) return; // it isn't on this computer
  const { [sig]: medium } = await window.tavrenDesktop.resolveLocalMediaBySig([sig]);
  if (medium) Object.assign(asset, await (await cutDrawer()).factsOf(medium));
}

/** Films that the studio lists as a project is read have not been looked into yet. */
export async function learnFilms(projectId: string, assetIds: unknown[]) {
  const listed = (await readTimeline(projectId))?.context?.localAssets ?? [];
  const films = listed.filter(
    ({ assetId, kind, hasAudio }) =>
      kind === "video" && hasAudio === undefined && assetIds.includes(assetId),
  );
  if (films.length === 0) return;
  await learn(films);
  const learnt = new Map(films.map((film) => [film.assetId, film]));
  await changeTimeline(projectId, (timeline) => {
    const localAssets = timeline.context?.localAssets?.map((asset) => {
      return { ...learnt.get(asset.assetId), ...asset };
    });
    return { ...timeline, context: { ...timeline.context, ...(localAssets && { localAssets }) } };
  });
}
