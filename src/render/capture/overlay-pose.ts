/** What the document of an overlay is to show. */
export type OverlayPose = {
  t: number;
  /** The compositions to be seen; null for all. */
  blocks: string[] | null;
  /** Whether the picture before is there, to be shown again if nothing has changed. */
  mayStay: boolean;
};
