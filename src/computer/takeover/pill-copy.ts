/*
 * Turns the state of a running step or recording into the pill's status line and button label, in
 * Chinese for locales that start with "zh" and in English for others.
 */
import type { Locale } from "../../core/locales.ts";

export type PillState = {
  mode: "operating" | "recording" | "operating_and_recording";
  targetLabel: string;
  /** Of the recording, where there is one. */
  elapsedSec?: number;
  locale: Locale;
};

const ENGLISH = {
  recording: "Recording {label} · {clock}",
  operating_and_recording: "Recording & operating {label} · {clock}",
  operating: "Operating {label} · Press Esc to take over",
  stop: "Stop",
};
const CHINESE: typeof ENGLISH = {
  recording: "正在录制 {label} · {clock}",
  operating_and_recording: "正在录制并操作 {label} · {clock}",
  operating: "正在操作 {label} · 按 Esc 接管",
  stop: "停止",
};

/** What the pill says, and what its button is called. */
export function formatPillCopy({ mode, targetLabel, elapsedSec = 0, locale }: PillState) {
  const texts = locale.startsWith("zh") ? CHINESE : ENGLISH;
  const twoDigits = (value: number) => String(Math.floor(value)).padStart(2, "0");
  // Minutes don't roll over into hours: 3725 seconds give 62:05.
  const clock = `${twoDigits(elapsedSec / 60)}:${twoDigits(elapsedSec % 60)}`;
  // The clock goes in before the label, so a label that contains "{clock}" stays as it is. The
  // function keeps "$&" and the like in a label from being read as replacement patterns.
  const statusText = texts[mode].replace("{clock}", clock).replace("{label}", () => targetLabel);
  return { statusText, stopLabel: texts.stop };
}
