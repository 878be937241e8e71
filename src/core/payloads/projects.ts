/*
 * Zod schemas check requests about a project: its stored parts, media groups, files, LUTs and
 * documents. Each exported schema carries the project's id, and shared field rules such as
 * panelPaths keep related requests to the same limits. Schemas made with z.object drop unknown
 * keys, while the document ones at the end use z.strictObject and refuse them.
 */
import { z } from "zod";
import { path as filePath, projectId as id, text } from "./fields.ts";

const part = z.enum(["project", "meta", "transcripts", "captions"]);
const mediaGroup = text(1, 500);
const panelPath = text(3, 2000);
const panelPaths = z.array(panelPath).min(1).max(10_000);

export const ProjectRef = z.object({ id });
export const ProjectPartRef = z.object({ id, part });
export const ProjectWrite = z.object({ id, part, json: text(0, 17 * 1024 * 1024) });

export const ProjectGroup = z.object({ id, group: mediaGroup });
export const ProjectGroupRename = z.object({ id, from: mediaGroup, to: mediaGroup });
/**
 * An empty list passes, and so does an item with an empty group, which mediaGroup would refuse.
 */
export const ProjectPlaceMedia = z.object({
  id,
  items: z
    .array(
      z.object({
        assetId: text(1, 200),
        sig: text(0, 1000),
        label: text(0, 500),
        group: text(0, 500),
      }),
    )
    .max(10_000),
});
export type ProjectPlaceMedia = z.infer<typeof ProjectPlaceMedia>;

export const ProjectLutWrite = z.object({
  id,
  name: text(1, 200),
  text: text(1, 16 * 1024 * 1024),
});
/**
 * The pattern allows one file directly in luts: "luts/warm.cube" passes, "luts/a/warm.cube" does
 * not.
 */
export const ProjectLutRead = z.object({ id, file: text(0, 300, /^luts\/[^/\\]+\.cube$/) });

export const ProjectFile = z.object({ id, path: panelPath });
export const ProjectFileRename = z.object({ id, path: panelPath, name: text(1, 200) });
export const ProjectFilesMove = z.object({ id, paths: panelPaths, folder: mediaGroup });
/**
 * A sender may leave out inUse; after parsing it is an array either way.
 */
export const ProjectFilesRemove = z.object({
  id,
  paths: panelPaths,
  inUse: z.array(text(0, 1000)).max(100_000).default([]),
});
export const ProjectFiles = z.object({ id, paths: panelPaths });
export const ProjectFilesSearch = z.object({ id, query: text(1, 200) });
export const ProjectFilesAdd = z.object({
  id,
  paths: z.array(filePath).min(1).max(500),
  folder: mediaGroup,
});
export const ProjectFilesPick = z.object({
  id,
  folder: mediaGroup,
  folders: z.boolean().optional(),
});

/**
 * The shared path rule is imported as filePath because this name is taken here.
 */
const path = text(1, 1000);
const documentText = text(0, 1024 * 1024);

export const ProjectDocumentList = z.strictObject({ id });
export const ProjectDocumentRead = z.strictObject({ id, path });
/**
 * The key base must be sent, though its value may be null.
 */
export const ProjectDocumentWrite = z.strictObject({
  id,
  path,
  text: documentText,
  base: text(16, 16, /^[0-9a-f]+$/).nullable(),
});
export const ProjectDocumentCreate = z.strictObject({
  id,
  title: text(0, 200).optional(),
  kind: z.enum(["doc", "table"]).optional(),
});
export const ProjectDocumentRename = z.strictObject({ id, path, title: text(1, 200) });
/**
 * Here base holds a whole document text, unlike the 16 hex digits of a write.
 */
export const ProjectDocumentSetReview = z.strictObject({ id, path, base: documentText.nullable() });
/**
 * The bounds follow from the pattern: 1 + 1 + 8 = 10 characters at least, 16 + 1 + 8 = 25 at most.
 */
export const ProjectDocumentVersion = z.strictObject({
  id,
  path,
  version: text(10, 25, /^[0-9]{1,16}-[0-9a-f]{8}$/),
});
export const ProjectDocumentImages = z.strictObject({
  id,
  path,
  srcs: z.array(filePath).min(1).max(200),
});
