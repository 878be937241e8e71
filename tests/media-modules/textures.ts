import type { ShareTexture, Texture } from "../../src/models/media-engine/media-engine.ts";

type Shown = {
  page: number;
  ticket: string;
  picture: string;
  texture: Texture;
  /** The page needs it no more. */
  close(): void;
};

/** Stands in for a browser that takes textures: what pages got is in `shown`. */
export function browserWithTextures() {
  const shown: Shown[] = [];
  const shareTexture: ShareTexture = (texture, unused) => {
    let holders = 0;
    const hold = () => {
      let isHeld = true;
      holders++;
      return () => {
        if (!isHeld) throw new Error("a texture is released twice");
        isHeld = false;
        if (--holders === 0) setImmediate(unused);
      };
    };
    const release = hold();
    return {
      async sendTo(page, ticket) {
        if (page.isDestroyed) throw new Error("the page has gone");
        const picture = Buffer.from(texture.handle.ioSurface).toString();
        shown.push({ page: page.id, ticket, picture, texture, close: hold() });
      },
      release,
    };
  };
  return { shown, shareTexture };
}
