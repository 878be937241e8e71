import { spawn } from "node:child_process";
import { dirname, isAbsolute } from "node:path";
import { createInterface } from "node:readline";
import { text } from "node:stream/consumers";
import { faultMessage } from "../../core/log.ts";
import { ProgramFamily } from "../../platform/program-family.ts";
import { endingWithUs } from "../../platform/programs.ts";
import { ifStopped } from "./download-stopped.ts";

const YTDLP_TIMEOUT_MS = 20 * 60_000;
const POLITE_MS = 3000;

const PROGRESS = "tavren-progress:";
const META = "tavren-meta:";
const META_FIELDS = ["filepath", "title", "uploader", "webpage_url"];
/** The program says so and ends as if all were well, without a file. */
const TOO_LARGE = /^\[download\] File is larger than max-filesize/i;
const UNKNOWN_OPTION = /no such option: (--[\w-]+)/;
/** The protocols that no proxy leads: by them a site could have a "film" fetched from this computer. */
const PAST_PROXY = "^(rtmp|rtsp|mms|ftp)";
/** What comes closest to an option that older programs lack. */
const OLDER: Record<string, Option[]> = { "--no-quiet": [["--verbose"]] };

export type YtDlpMeta = {
  filepath?: string;
  title?: string;
  uploader?: string;
  webpageUrl?: string;
};
export type YtDlpRun = {
  code: number;
  stderr: string;
  isTooLarge: boolean;
  meta: YtDlpMeta;
};

/** An option with its value, if it has one. */
type Option = [name: string, value?: string];

export function buildYtDlpArgs(needs: {
  url: string;
  outTemplate: string;
  maxHeight: number;
  maxBytes: number;
  ffmpeg: string;
  /** The script runtime that comes with the application, by which the program reads some sites. */
  scriptRuntime: string | null;
  range?: [from: number, to: number] | undefined;
}): Option[] {
  const { url, outTemplate, maxHeight, maxBytes, ffmpeg, scriptRuntime, range } = needs;
  const options: (Option | false | null | undefined)[] = [
    // What the creator has set for their own downloads, such as sound alone, would spoil the film.
    ["--ignore-config"],
    ["--no-playlist"],
    // Of what is nothing but a list it would go through all, and tell of the last.
    ["--playlist-items", "1"],
    ["--no-warnings"],
    ["--newline"],
    // What is to be printed would else silence all the rest.
    ["--progress"],
    ["--no-quiet"],
    ["--progress-template", `download:${PROGRESS}%(progress._percent_str)s`],
    // As JSON, since a site's words may hold line breaks.
    ["--print", `after_move:${META}${META_FIELDS.map((name) => `%(${name})j`).join("\t")}`],
    ["--max-filesize", String(maxBytes)],
    ["-f", `(bv*+ba/b)[protocol!~='${PAST_PROXY}']`],
    ["-S", `res:${maxHeight},vcodec:h264,acodec:aac,ext:mp4:m4a`],
    ["--merge-output-format", "mp4"],
    isAbsolute(ffmpeg) && ["--ffmpeg-location", dirname(ffmpeg)],
    scriptRuntime !== null && ["--js-runtimes", `node:${scriptRuntime}`],
    range && ["--download-sections", `*${range.map(toMillis).join("-")}`],
    range && ["--force-keyframes-at-cuts"],
    ["-o", outTemplate],
    ["--", url],
  ];
  return options.filter((one) => Boolean(one)) as Option[];
}

/** Seconds without further digits: the program can't read "5e-17", which sums of fractions often leave. */
const toMillis = (seconds: number) => Number(seconds.toFixed(3));

export function parseYtDlpProgress(line: string): number | null {
  const [, percent] = /(?:tavren-progress:|\[download\])\s*([\d.]+)%/i.exec(line) ?? [];
  const fraction = Number(percent) / 100;
  return Number.isNaN(fraction) ? null : Math.min(fraction, 0.99);
}

type Running = {
  binary: string;
  options: Option[];
  env: NodeJS.ProcessEnv;
  signal: AbortSignal | undefined;
  report(fraction: number): void;
  timeoutMs?: number;
};

/** Runs the program to its end. An older one is run again without the options that it doesn't know. */
export async function runYtDlpProcess(running: Running): Promise<YtDlpRun> {
  const { options } = running;
  const ended = await runOnce(running);
  const [, unknown] = UNKNOWN_OPTION.exec(ended.stderr) ?? [];
  if (ended.code === 0 || !options.some(([name]) => name === unknown)) return ended;
  const known = options.flatMap((one) => (one[0] === unknown ? (OLDER[unknown] ?? []) : [one]));
  return runYtDlpProcess({ ...running, options: known });
}

async function runOnce(running: Running): Promise<YtDlpRun> {
  const { binary, options, env, signal, report, timeoutMs = YTDLP_TIMEOUT_MS } = running;
  ifStopped(signal);
  // For a stretch it starts ffmpeg, which a signal to itself would not reach.
  const family = new ProgramFamily();
  const child = spawn(...endingWithUs(binary, options.flat() as string[]), {
    env: family.env(env),
    stdio: ["ignore", "pipe", "pipe"],
    windowsHide: true,
  });
  family.leader = child;
  const started = Promise.withResolvers<never>();
  child.on("error", (error) => {
    started.reject(new Error(`the video downloader could not start: ${faultMessage(error)}`));
  });
  const closed = new Promise<number>((resolve) => child.on("close", (code) => resolve(code ?? 1)));

  let stopping: Promise<void> | undefined;
  const stop = () => {
    stopping ??= family.killTree(POLITE_MS);
  };
  const limit = AbortSignal.timeout(timeoutMs);
  const over = signal ? AbortSignal.any([signal, limit]) : limit;
  over.addEventListener("abort", stop);

  let meta: YtDlpMeta = {};
  let isTooLarge = false;
  // An older program tells the other way how far it is.
  for (const input of [child.stdout, child.stderr]) {
    createInterface({ input }).on("line", (line) => {
      const fraction = parseYtDlpProgress(line);
      if (fraction !== null) report(fraction);
      if (line.startsWith(META)) meta = readMeta(line.slice(META.length));
      if (TOO_LARGE.test(line)) isTooLarge = true;
    });
  }
  try {
    const [code, stderr] = await Promise.race([
      Promise.all([closed, text(child.stderr)]),
      started.promise,
    ]);
    await stopping;
    ifStopped(signal);
    if (limit.aborted) throw new Error("the video download timed out");
    return { code, stderr, isTooLarge, meta };
  } finally {
    over.removeEventListener("abort", stop);
  }
}

function readMeta(fields: string): YtDlpMeta {
  const [filepath, title, uploader, webpageUrl] = fields.split("\t").map(readField);
  return {
    ...(filepath && { filepath }),
    ...(title && { title }),
    ...(uploader && { uploader }),
    ...(webpageUrl && { webpageUrl }),
  };
}

/** Empty when the program doesn't know it. */
function readField(field: string): string {
  try {
    const value: unknown = JSON.parse(field);
    return typeof value === "string" && value !== "NA" ? value.trim() : "";
  } catch {
    return "";
  }
}
