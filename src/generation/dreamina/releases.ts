import { readFileSync } from "node:fs";
import { z } from "zod";
import type { DreaminaRegion } from "../../core/answers/dreamina.ts";
import { devEnv } from "../../core/dev-env.ts";
import { faultMessage } from "../../core/log.ts";

const digest = z.string().regex(/^[0-9a-f]{64}$/);
const Release = z.strictObject({
  /** The address below which its files lie. */
  base: z.url({ protocol: /^https?$/ }),
  version: z.string(),
  /** The SHA-256 of the program for each platform. */
  programs: z.record(z.string(), digest),
  /** The SHA-256 of the skill for agents. */
  skill: digest,
});
const Releases = z.record(z.enum(["cn", "global"]), Release);

export type DreaminaRelease = z.infer<typeof Release>;
export type DreaminaReleases = Record<DreaminaRegion, DreaminaRelease | null>;

/**
 * The service's own program and skill, as this version of the studio uses them. Who publishes the
 * application names the services' hosts here, and the digests of what lies there.
 */
export const DREAMINA_RELEASES = {
  cn: {
    host: null,
    path: "/canvas-cli/install/1_0_0_83",
    version: "1.5.2",
    programs: {},
    skill: null,
  },
  global: {
    host: null,
    path: "/canvas-cli/install/2_0_0_29",
    version: "1.5.2",
    programs: {},
    skill: null,
  },
} satisfies Record<DreaminaRegion, Publication>;

type Publication = {
  /** Such as "https://service.example". */
  host: string | null;
  path: string;
  version: string;
  programs: Record<string, string>;
  skill: string | null;
};

/** What can be installed in this build, by region. */
export function dreaminaReleases(log: (line: string) => void): DreaminaReleases {
  const file = devEnv("TAVREN_DREAMINA_RELEASES");
  const { cn, global } = DREAMINA_RELEASES;
  if (!file) return { cn: published(cn), global: published(global) };
  try {
    return Releases.parse(JSON.parse(readFileSync(file, "utf8")));
  } catch (error) {
    log(`${file} names no releases of dreamina-canvas: ${faultMessage(error)}`);
    return { cn: null, global: null };
  }
}

function published({ host, path, ...about }: Publication): DreaminaRelease | null {
  return Release.nullable()
    .catch(null)
    .parse({ ...about, base: host && host + path });
}

/** What the service calls a kind of computer; null when it has no program for that. */
export function dreaminaPlatform(os: string, processor: string): string | null {
  const names: Record<string, string> = {
    "darwin-arm64": "darwin_arm64",
    "darwin-x64": "darwin_amd64",
    "linux-arm64": "linux_arm64",
    "linux-x64": "linux_amd64",
    "win32-x64": "windows_amd64.exe",
    "win32-arm64": "windows_amd64.exe",
  };
  return names[`${os}-${processor}`] ?? null;
}
