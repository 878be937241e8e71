import { execFileSync } from "node:child_process";
import { createHash, randomUUID } from "node:crypto";
import { chmodSync, mkdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { transformSync } from "esbuild";
import type { DreaminaRegion } from "../../src/core/answers/dreamina.ts";
import { type DreaminaRelease, dreaminaPlatform } from "../../src/generation/dreamina/releases.ts";
import type { Site } from "../site/site.ts";

type User = { id: string; credits: number; isVip?: boolean };
type Odd = { hangs: true } | { exitCode: number; error: object };

/** The service behind the stand-in program: who is signed in, and what it does oddly. */
export class DreaminaStandIn {
  readonly region: DreaminaRegion;
  readonly program: string;
  #folder: string;

  constructor(folder: string, region: DreaminaRegion = "global") {
    this.region = region;
    this.#folder = join(folder, `service-${region}`);
    mkdirSync(this.#folder, { recursive: true });
    const source = readFileSync(join(import.meta.dirname, "program.ts"), "utf8");
    const define = { REGION: JSON.stringify(region), SERVICE: JSON.stringify(this.#folder) };
    const { code } = transformSync(source, { loader: "ts", format: "cjs", define });
    this.program = `#!${process.execPath}\n${code}`;
  }

  /** Puts the program where the installer would. */
  install(path: string) {
    mkdirSync(join(path, ".."), { recursive: true });
    writeFileSync(path, this.program);
    chmodSync(path, 0o755);
  }

  /** Lets a site offer the program and its skill. Gives what a build would know of them. */
  offer(site: Site, version = "1.5.2"): DreaminaRelease {
    const platform = dreaminaPlatform(process.platform, process.arch) ?? "";
    const path = `/canvas-cli/${this.region}`;
    const skill = join(this.#folder, "dreamina-canvas-cli");
    mkdirSync(skill, { recursive: true });
    writeFileSync(join(skill, "SKILL.md"), `---\nname: dreamina-canvas-cli\n---\n${version}`);
    const tar = ["--format=ustar", "-cz", "-C", this.#folder, "dreamina-canvas-cli"];
    const files = {
      [`dreamina-canvas_${platform}`]: Buffer.from(this.program),
      "skill.tar.gz": execFileSync("tar", tar),
    };
    const digests = Object.entries(files).map(([name, bytes]) => {
      site.routes[`GET ${path}/${name}`] = () => new Response(bytes);
      return createHash("sha256").update(bytes).digest("hex");
    });
    const [program = "", skillDigest = ""] = digests;
    const programs = { [platform]: program };
    return { base: site.origin + path, version, programs, skill: skillDigest };
  }

  signIn(user: User | null = { id: "7", credits: 100 }) {
    this.#write("account.json", user ? { user } : {});
  }

  get credits(): number {
    return this.#read("account.json").user.credits;
  }

  /** How the program behaves for some of its commands, by their first two words. */
  oddly(odd: Record<string, Odd>) {
    this.#write("odd.json", odd);
  }

  /** How long it takes to make something, and a shape that it makes whatever it is asked. */
  pace(pace: { makingMs?: number; shape?: string }) {
    this.#write("pace.json", pace);
  }

  #read(name: string) {
    return JSON.parse(readFileSync(join(this.#folder, name), "utf8"));
  }

  #write(name: string, value: object) {
    const part = join(this.#folder, randomUUID());
    writeFileSync(part, JSON.stringify(value));
    renameSync(part, join(this.#folder, name));
  }
}
