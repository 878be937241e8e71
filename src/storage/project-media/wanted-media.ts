import { hash } from "node:crypto";
import { isRecord } from "../../core/payloads/fields.ts";
import { sliceUtf16Safe } from "../../platform/files/file-names.ts";
import type { Timeline } from "../project/project-parts.ts";

const SIG_KEYS = new Set(["localSig", "contentSig", "videoSig"]);
const MAX_SIG_LABEL_LENGTH = 60;

/** A medium that a timeline needs in its project's folder. */
export type WantedMedia = {
  assetId: string;
  /** Empty when the editor doesn't know it. */
  sig: string;
  label: string;
  /** Whether the editor lists it. If not, only a timeline or document names it. */
  inIndex: boolean;
};

export function wantedOf(timeline: Timeline): WantedMedia[] {
  const listed = panelEntries(timeline);
  const known = new Set(listed.map(({ sig }) => sig));
  const named = mediaShownBy(timeline);
  for (const sig of known) named.delete(sig);
  return [...listed, ...Array.from(named, ([sig, label]) => documented(sig, label))];
}

/** The signatures that a timeline shows, whatever it lists beside them, each with a label or "". */
export function mediaShownBy(timeline: Timeline): Map<string, string> {
  const named = mediaNamedIn(shownBy(timeline));
  if (isText(timeline.videoSig) && !named.has(timeline.videoSig)) named.set(timeline.videoSig, "");
  return named;
}

/** The signatures that a JSON value names anywhere, each with the first label it has there, if any. */
export function mediaNamedIn(value: unknown, found = new Map<string, string>(), label = "") {
  if (Array.isArray(value)) {
    for (const item of value) mediaNamedIn(item, found);
  } else if (typeof value === "object" && value !== null) {
    const owner = value as Record<string, unknown>;
    for (const key in owner) {
      const member = owner[key];
      if (SIG_KEYS.has(key) && isText(member)) {
        found.set(member, found.get(member) || (key === "localSig" ? label : ""));
      } else {
        mediaNamedIn(member, found, key === "locator" && isText(owner.label) ? owner.label : "");
      }
    }
  }
  return found;
}

/** The assets that a timeline shows, whatever it lists beside them. */
export function assetsOnTimelines(timeline: Timeline): Set<string> {
  const found = new Set<string>();
  const walk = (value: unknown) => {
    if (Array.isArray(value)) return value.forEach(walk);
    if (typeof value !== "object" || value === null) return;
    const owner = value as Record<string, unknown>;
    for (const key in owner) {
      const member = owner[key];
      if (key === "assetId" && isText(member)) found.add(member);
      else if (key !== "assets") walk(member);
    }
  };
  walk(shownBy(timeline));
  return found;
}

/** The media that the editor lists. */
export function panelEntries({ context }: Timeline): WantedMedia[] {
  const assets = isRecord(context) && Array.isArray(context.localAssets) ? context.localAssets : [];
  return assets.flatMap((asset) => {
    if (!isRecord(asset) || !isText(asset.assetId)) return [];
    const sig = typeof asset.contentSig === "string" ? asset.contentSig : "";
    const label = isText(asset.label) ? asset.label : sig;
    return { assetId: asset.assetId, sig, label, inIndex: true };
  });
}

function shownBy({ comp, context }: Timeline): unknown[] {
  return [comp, isRecord(context) ? context.outputs : undefined];
}

/** The id is made of the signature, so that the medium keeps its file from one look to the next. */
function documented(sig: string, label: string): WantedMedia {
  const plainSig = sliceUtf16Safe(sig.replace(/^[a-z\d]+:/i, ""), MAX_SIG_LABEL_LENGTH);
  const assetId = `doc_${hash("sha256", sig).slice(0, 16)}`;
  return { assetId, sig, label: label || plainSig, inIndex: false };
}

function isText(value: unknown): value is string {
  return typeof value === "string" && value !== "";
}
