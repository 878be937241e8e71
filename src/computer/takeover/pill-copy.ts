import type { Locale } from "../../core/locales.ts";
import { shellText } from "../../core/shell-messages.ts";

export type PillState = {
  mode: "operating" | "recording" | "operating_and_recording";
  targetLabel: string;
  /** Of the recording, where there is one. */
  elapsedSec?: number;
  locale: Locale;
};

const TEXTS = {
  recording: "takeover.recording",
  operating_and_recording: "takeover.recordingAndOperating",
  operating: "takeover.operating",
} as const;

/** What the pill says, and what its button is called. */
export function formatPillCopy({ mode, targetLabel, elapsedSec = 0, locale }: PillState) {
  const twoDigits = (value: number) => String(Math.floor(value)).padStart(2, "0");
  const clock = `${twoDigits(elapsedSec / 60)}:${twoDigits(elapsedSec % 60)}`;
  const statusText = shellText(locale, TEXTS[mode])
    .replace("{clock}", clock)
    .replace("{label}", () => targetLabel);
  return { statusText, stopLabel: shellText(locale, "takeover.stop") };
}
