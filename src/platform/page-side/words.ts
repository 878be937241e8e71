/** What a document tells the main process over the debugger, which knows who says it. */
export type Word =
  /** The bridge of a new document, and the name by which its socket will come. */
  | { hello: string }
  /** The document is about to be left; whether its own scripts object. */
  | { leaving: boolean }
  /** A link that would open a window. */
  | { opens: string }
  /** A link to a scheme that belongs to another program. */
  | { leads: string };
