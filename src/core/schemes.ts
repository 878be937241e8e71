/** The application's own address schemes, their hosts, and what both sides of a page agree on. */

export const DESKTOP_APP_SCHEME = "tavren-app";
export const DESKTOP_UI_HOST = "app";
export const DESKTOP_FILES_HOST = "site";
export const DESKTOP_UI_ORIGIN = `${DESKTOP_APP_SCHEME}://${DESKTOP_UI_HOST}`;
/** The origin that the app scheme serves in every build, also when pages come from elsewhere. */
export const APP_UI_ORIGIN = DESKTOP_UI_ORIGIN;

export const MEDIA_SCHEME = "tavren-media";
export const MEDIA_HOST = "local";
export const WORK_SCHEME = "tavren-work";
export const DEEP_LINK_SCHEME = "tavren";

/** The largest chunk, in bytes, that a page may send in one write to the media keep. */
export const MEDIA_KEEP_MAX_CHUNK = 16 * 1024 * 1024;

/** Marks the file input of a page that waits for a file of this computer; its value is the ticket. */
export const FILE_TICKET_ATTRIBUTE = "data-tavren-file";

/** The session of the pages that the application's own browser shows. */
export const BROWSER_PARTITION = "persist:browser";
