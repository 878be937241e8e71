import { application } from "../platform/identity.ts";

/** A development override, which a packaged build ignores. */
export function devOnly(packaged: boolean, value: string | undefined): string | null {
  return packaged ? null : value || null;
}

/** Every development override comes through here. */
export function devEnv(name: string): string | null {
  return devOnly(application.isPackaged, process.env[name]);
}
