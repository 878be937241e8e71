/** What one step of an agent aims at in other applications. */
export type ComputerTarget = {
  /** The application's name, or a label where none is named. */
  appName: string;
  bundleId?: string;
  pid?: number;
  windowId?: string;
  windowTitle?: string;
  /** A whole display. */
  isDisplay?: boolean;
};

export type GrantScope =
  /** To look, or act without moving the creator's pointer or taking the focus. */
  | "headless"
  /** Also with the real pointer, keyboard and focus. */
  | "headed"
  | "record_screen"
  /** One step on a control with consequences. It is never granted for a chat. */
  | "high_stakes_action";
