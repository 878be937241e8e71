/*
 * Builds generation hooks for tests, with needs that answer from a test's site, and a tool server
 * on top where one is wanted. What a test passes goes over the defaults of kitNeeds and over those
 * set here, so one need can be swapped without the rest. The object of picks is shared: `models`
 * hands it out, `forget` deletes from it, and the test gets the same one back to look at.
 */
import { createHostedUpstream } from "../src/agents/tool-server/hosted-upstream.ts";
import { generationReferences } from "../src/generation/generation-hooks.ts";
import type { GenerationNeeds } from "../src/generation/generation-needs.ts";
import type { MadeKind } from "../src/generation/picks.ts";
import { PICK_KEYS } from "../src/generation/picks.ts";
import { scratchFolder } from "../src/platform/files/scratch-folder.ts";
import { contentSigForFile } from "../src/storage/media/content-signature.ts";
import { mimeFor } from "../src/storage/media/media-kinds.ts";
import { kitNeeds } from "./kit-needs.ts";
import { asStudio, type Site } from "./site/site.ts";
import { toolServer } from "./tool-server.ts";

type Kit = NonNullable<Parameters<typeof kitNeeds>[0]>;
type More = Partial<GenerationNeeds> &
  Kit & {
    picks?: ReturnType<GenerationNeeds["models"]>;
    /** Where temporary folders lie, so that a test can look. */
    scratchRoot: string;
  };

/** The generation hooks as the studio starts them, with the site's stand-in behind them. */
export function generationHooks(site: Site, { picks = {}, scratchRoot, ...more }: More) {
  const { needs, asked } = kitNeeds({
    site: asStudio,
    origin: site.origin,
    registerMedia: async (paths) =>
      Promise.all(
        paths.map(async (path) => ({
          contentSig: await contentSigForFile(path),
          mime: mimeFor(path),
        })),
      ) as never,
    scratch: (kit, name) => scratchFolder(kit, name, scratchRoot),
    ...more,
  });
  const own = {
    models: () => picks,
    forget: (kind: MadeKind) => void delete picks[PICK_KEYS[kind]],
  };
  // This writes through the proxy of kitNeeds into the object behind it, so a need that nobody set
  // still fails when it is read. As `more` comes last, a test's own `models` wins over the one
  // above.
  const hooks = generationReferences(Object.assign(needs, own, more) as unknown as GenerationNeeds);
  return { hooks, needs, asked, picks };
}

export const siteTools = (site: Site) =>
  createHostedUpstream({ endpoint: `${site.origin}/api/studio/mcp`, fetch: asStudio });

/** The tool server with the generation hooks, and the site's own tools behind it. */
export async function generationServer(site: Site, more: More) {
  const { hooks, ...about } = generationHooks(site, more);
  const studio = await toolServer({ hooks, upstream: siteTools(site) });
  return {
    ...studio,
    ...about,
    hooks,
    // Standing after the spreads, it replaces a disposer that the studio may bring. The hooks end
    // last, since the server was given them.
    async [Symbol.asyncDispose]() {
      await studio.server.close();
      await hooks.end();
    },
  };
}
