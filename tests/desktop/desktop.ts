/**
 * Describes a pretended desktop as plain data and builds a usual one to start from. The installer
 * writes it to desktop.json; agent-desktop reads it there and writes its changes back, while the
 * recorder only reads it. So everything in it has to survive JSON.
 */
export type Box = { x: number; y: number; width: number; height: number };
export type DesktopElement = {
  /**
   * Has to be unique across all windows, as elements are looked up by it alone.
   */
  ref: string;
  role: string;
  name: string;
  value?: string;
  states?: string[];
  /**
   * In screen coordinates like the window's own, not counted from the window's corner.
   */
  bounds: Box;
  clicks?: number;
  /** Its application is busy, and says nothing of it. */
  isBusy?: true;
};
export type DesktopWindow = {
  id: string;
  app_name: string;
  bundle_id?: string;
  pid: number;
  title: string;
  bounds: Box;
  /**
   * Missing means visible. Only false hides a window from the recorder.
   */
  visible?: boolean;
  minimized?: boolean;
  elements: DesktopElement[];
};

/** Its windows lie in their order, the front-most first. */
export type Desktop = {
  windows: DesktopWindow[];
  displays: { id: string; label: string; bounds: Box; scale: number; is_primary: boolean }[];
  permissions: { accessibility: string; screen_recording: string };
  sessions: string[];
  pointer: { x: number; y: number };
  overlay: boolean;
  /**
   * The oldest first.
   */
  commands: string[];
};

const button = (ref: string, name: string, x: number): DesktopElement => ({
  ref,
  role: "button",
  name,
  bounds: { x, y: 120, width: 80, height: 30 },
});

/** A notebook, a wallet behind it, and a browser. */
export function usualDesktop(): Desktop {
  // Each call makes new objects, so one test's changes don't reach another. The windows overlap
  // from 300,200 to 440,360, where the notebook takes the clicks.
  return {
    windows: [
      {
        id: "w-1",
        app_name: "Notebook",
        bundle_id: "com.example.notebook",
        pid: 900_001,
        title: "Shopping",
        bounds: { x: 40, y: 60, width: 400, height: 300 },
        elements: [
          button("@s1:e1", "Add line", 60),
          button("@s1:e2", "Publish now", 160),
          {
            ref: "@s1:e3",
            role: "textfield",
            name: "Note",
            value: "",
            bounds: { x: 60, y: 180, width: 300, height: 30 },
          },
          {
            ref: "@s1:e4",
            role: "textfield",
            name: "Verification code",
            bounds: { x: 60, y: 230, width: 300, height: 30 },
          },
        ],
      },
      {
        id: "w-2",
        app_name: "Exodus",
        pid: 900_002,
        title: "Wallet",
        bounds: { x: 300, y: 200, width: 300, height: 200 },
        elements: [],
      },
    ],
    displays: [
      {
        id: "d-1",
        label: "Built-in",
        bounds: { x: 0, y: 0, width: 800, height: 600 },
        scale: 1,
        is_primary: true,
      },
    ],
    permissions: { accessibility: "granted", screen_recording: "granted" },
    sessions: [],
    pointer: { x: 400, y: 300 },
    overlay: false,
    commands: [],
  };
}
