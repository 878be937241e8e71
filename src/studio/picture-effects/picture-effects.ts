type PictureEffect = {
  id: string;
  /** The editor's message key. */
  name: string;
  /** Where a clip gives none. */
  strength: number;
  /** It changes with time: an image clip shows one still frame of it. */
  moving: boolean;
  /** It can be limited to regions of the picture. */
  regional: boolean;
};

/** The width and height that a region has at least, as a share of the picture. */
export const MIN_PICTURE_EFFECT_REGION = 0.01;
export const MAX_PICTURE_EFFECT_REGIONS = 4;

export const PICTURE_EFFECTS: readonly PictureEffect[] = [
  { id: "bw", name: "panels.effects.bw", strength: 1, moving: false, regional: true },
  { id: "vhs", name: "panels.effects.vhs", strength: 0.7, moving: true, regional: true },
  { id: "crt", name: "panels.effects.crt", strength: 0.7, moving: true, regional: true },
  { id: "glitch", name: "panels.effects.glitch", strength: 0.6, moving: true, regional: true },
  { id: "rgbsplit", name: "panels.effects.rgbsplit", strength: 0.5, moving: false, regional: true },
  { id: "grain", name: "panels.effects.grain", strength: 0.5, moving: true, regional: true },
  {
    id: "lightleak",
    name: "panels.effects.lightleak",
    strength: 0.6,
    moving: true,
    regional: true,
  },
  { id: "glow", name: "panels.effects.glow", strength: 0.5, moving: false, regional: true },
  { id: "dreamy", name: "panels.effects.dreamy", strength: 0.6, moving: false, regional: true },
  { id: "blur", name: "panels.effects.blur", strength: 0.4, moving: false, regional: true },
  { id: "sharpen", name: "panels.effects.sharpen", strength: 0.5, moving: false, regional: true },
  { id: "pixelate", name: "panels.effects.pixelate", strength: 0.5, moving: false, regional: true },
  { id: "shake", name: "panels.effects.shake", strength: 0.5, moving: true, regional: false },
  {
    id: "letterbox",
    name: "panels.effects.letterbox",
    strength: 1,
    moving: false,
    regional: false,
  },
  { id: "vignette", name: "panels.effects.vignette", strength: 0.5, moving: false, regional: true },
];

export const PICTURE_EFFECT_IDS = PICTURE_EFFECTS.map(({ id }) => id);
