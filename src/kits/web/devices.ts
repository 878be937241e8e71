export type Device = keyof typeof DEVICES;

/** How a page is shown, and how large its pictures and the films of its scrolling are. */
export const DEVICES = {
  desktop: {
    css: { width: 1440, height: 810 },
    scale: 2,
    picture: { width: 2880, height: 1620 },
    video: { width: 1920, height: 1080 },
  },
  phone: {
    css: { width: 390, height: 844 },
    scale: 3,
    picture: { width: 1170, height: 2532 },
    video: { width: 1080, height: 2338 },
  },
} as const;

export const PHONE_UA =
  "Mozilla/5.0 (iPhone; CPU iPhone OS 18_5 like Mac OS X) AppleWebKit/605.1.15 (KHTML, like Gecko) Version/18.5 Mobile/15E148 Safari/604.1";
