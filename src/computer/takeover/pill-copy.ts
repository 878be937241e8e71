export type PillState = {
  mode: "operating" | "recording" | "operating_and_recording";
  targetLabel: string;
  /** Of the recording, where there is one. */
  elapsedSec?: number;
  locale: string;
};

/** What the pill says, and what its button is called. */
export function formatPillCopy({ mode, targetLabel, elapsedSec = 0, locale }: PillState) {
  const isChinese = /^zh/i.test(locale);
  const twoDigits = (value: number) => String(Math.floor(value)).padStart(2, "0");
  const clock = `${twoDigits(elapsedSec / 60)}:${twoDigits(elapsedSec % 60)}`;
  const texts = isChinese
    ? {
        recording: `正在录制 ${targetLabel} · ${clock}`,
        operating_and_recording: `正在录制并操作 ${targetLabel} · ${clock}`,
        operating: `正在操作 ${targetLabel} · 按 Esc 接管`,
      }
    : {
        recording: `Recording ${targetLabel} · ${clock}`,
        operating_and_recording: `Recording & operating ${targetLabel} · ${clock}`,
        operating: `Operating ${targetLabel} · Press Esc to take over`,
      };
  return { statusText: texts[mode], stopLabel: isChinese ? "停止" : "Stop" };
}
