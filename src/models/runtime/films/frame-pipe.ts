import { messageOf } from "../../../platform/because.ts";
import { FfmpegRun } from "../../../platform/ffmpeg-run.ts";

export type FramePipe = {
  /** Settles when the encoder has taken the frame. */
  write(frame: Uint8Array): Promise<void>;
  /** Settles when the encoder has written all of its file. */
  finish(): Promise<void>;
  /** Resolves when it no longer holds its file. */
  kill(): Promise<void>;
};

/** Encodes frames that it is given one by one. */
export function framePipe(ffmpeg: string, args: string[]): FramePipe {
  const run = new FfmpegRun(ffmpeg, args, { takesInput: true });
  const finish = () => run.finish().catch(throwCoded);
  return {
    async write(frame) {
      try {
        await run.feed(frame);
      } catch (error) {
        await finish(); // how it ended says more than the broken pipe
        throw error;
      }
    },
    finish,
    kill: () => run.kill(),
  };
}

/** Has ffmpeg make a file of all the frames that `draw` writes. */
export async function encodeFrames(
  ffmpeg: string,
  args: string[],
  draw: (write: (frame: Uint8Array) => Promise<void>) => Promise<void>,
  signal: AbortSignal,
) {
  const encoder = framePipe(ffmpeg, args);
  const stop = () => void encoder.kill();
  signal.addEventListener("abort", stop);
  try {
    await draw(encoder.write);
    await encoder.finish();
  } finally {
    signal.removeEventListener("abort", stop);
    await encoder.kill();
  }
}

/** A full disk is told to the creator by its code, which ffmpeg only has in words. */
function throwCoded(error: unknown): never {
  if (!messageOf(error).includes("No space left on device")) throw error;
  throw Object.assign(error as Error, { code: "ENOSPC", syscall: "write" });
}
