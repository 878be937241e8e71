export type DialogRecord = {
  type: "alert" | "confirm" | "prompt" | "beforeunload";
  message: string;
  url: string;
  defaultPrompt?: string;
  action: "accept" | "dismiss";
  promptText?: string;
  timestamp: number;
};

/** The answer to the next dialog. */
export type DialogExpectation = {
  action: "accept" | "dismiss";
  promptText?: string;
  ttlMs?: number;
};

/** Answers a page's dialogs at once, so that none holds it up. */
export type DialogGuard = {
  expectNext(expectation: DialogExpectation): void;
  /** Those that were not given here before. */
  drain(): DialogRecord[];
  recent(): DialogRecord[];
  dispose(): void;
};
