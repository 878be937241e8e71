import type { Protocol } from "devtools-protocol";

/** What a document tells the main process over the debugger, which knows who says it. */
export type Word =
  /** The bridge of a new document, and the name by which its socket will come. */
  | { hello: string }
  /** The document is about to be left; whether its own scripts object. */
  | { leaving: boolean }
  /** A link that would open a window. */
  | { opens: string }
  /** A link to a scheme that belongs to another program. */
  | { leads: string }
  /** Whether the document has the keyboard now. */
  | { focused: boolean }
  /** The user has just done something in the document. */
  | { used: true }
  /** A new document doesn't know the application's menu yet. */
  | { wants: "menu" }
  /** The user has chosen an entry of the menu. */
  | { chosen: string }
  /** The document of an outside site has another title. */
  | { titled: string }
  /** What the pointer looks like where it now stands in an outside site, and the tip that belongs there. */
  | PointerLook
  /** Whether the keyboard is now where input methods may write, in an outside site. */
  | { composes: boolean }
  /** Where an input method writes in an outside site: at the foot of its words. */
  | { composed: Place }
  /** The user wants an outside site larger (1) or smaller (-1), or in its own size (0). */
  | { zooms: -1 | 0 | 1 }
  /** The user wants the menu of what edits a text in an outside site. */
  | { wants: "edits" }
  /** A video no longer floats over the windows. */
  | { landed: true }
  /** What happens to a view of another page, by its number. */
  | { view: number; act: ViewAct };

export type Place = { x: number; y: number };
export type PointerLook = { cursor: string; tip: string };

export type ViewSize = { width: number; height: number };

/** What a document tells of a canvas in which it shows another page. */
export type ViewAct =
  /** An element wants to show a page. */
  | { does: "open"; src: string; partition: string; size: ViewSize }
  | { does: "load"; src: string }
  /** Its size in points of the page. It has none while the document hides it. */
  | { does: "size"; size: ViewSize }
  /** Whether anybody can see it: it may have been scrolled away, or its window put aside. */
  | { does: "seen"; isSeen: boolean }
  | { does: "go"; where: "back" | "forward" | "reload" }
  | { does: "mouse"; event: Protocol.Input.DispatchMouseEventRequest }
  | { does: "key"; event: Protocol.Input.DispatchKeyEventRequest }
  /** Text that an input method still changes, and what is selected in it: else its end. */
  | { does: "compose"; text: string; selected?: [from: number, to: number] }
  | { does: "insert"; text: string }
  /** Such as "copy": what a menu does with a text. */
  | { does: "edit"; command: string }
  /** So many files of the user's are dropped there. */
  | { does: "drop"; x: number; y: number; files: number }
  /** The element has left its document. */
  | { does: "close" };

/** What a page knows of the application's menu. The main process does what an entry is for. */
export type MenuEntry = {
  /** Where it stands in the menu: its number on each level. */
  path: string;
  /** Missing from a separator. */
  label?: string;
  keys?: string;
  /** The browser doesn't hear its keys by itself. */
  hasOwnKeys?: boolean;
  isDisabled?: boolean;
  isChecked?: boolean;
  entries?: MenuEntry[];
};

declare const tellShell: (word: string) => void;

export function tell(word: Word) {
  tellShell(JSON.stringify(word));
}
