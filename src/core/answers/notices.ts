/** What the studio uses of somebody else's, and on what terms. */
export type Notice = {
  name: string;
  /** One licence, or several joined by "OR". */
  licence: string;
  licenceUrl: string;
  source: string;
  /** Models have one. */
  revision?: string;
  authors: string;
  notice: string;
};

export type ThirdPartyNotices = {
  models: Notice[];
  libraries: Notice[];
  fonts: Notice[];
  /** The text of each licence that one of them names, where there is one. */
  licences: { licence: string; text: string }[];
};
