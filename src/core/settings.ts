import { join } from "node:path";
import { z } from "zod";
import { folder, systemLocale } from "../platform/identity.ts";
import { JsonStore } from "./json-store.ts";
import { isLocale, LOCALES, type Locale, shellLocale } from "./locales.ts";

/** A bad value of such a key is left out. A bad value of any other key spoils the whole file. */
const droppable = <T extends z.ZodType>(schema: T) => schema.optional().catch(undefined);

/** Each key belongs to the feature that reads and writes it. */
export const SettingsSchema = z.object({
  lastUpdateCheckAt: z.number().optional(),
  agentConfirm: z
    .object({
      spendCredits: z.enum(["ask", "allow"]).optional(),
      sealed: z.string().optional(),
    })
    .optional(),
  agentSkills: z.object({ fromTerminal: z.boolean().optional() }).optional(),
  agentModels: droppable(
    z.object({
      imageModelId: z.string().optional(),
      videoModelId: z.string().optional(),
      speechModelId: z.string().optional(),
      speechVoiceId: z.string().optional(),
      musicModelId: z.string().optional(),
    }),
  ),
  models: z.object({ prefetch: z.boolean().optional() }).optional(),
  language: droppable(z.enum(LOCALES)),
  telemetry: droppable(
    z.object({
      enabled: z.boolean().optional(),
      installId: z
        .string()
        .regex(/^[A-Za-z0-9_-]{8,64}$/)
        .optional(),
      lastVersion: z.string().max(64).optional(),
    }),
  ),
  updateRequired: z
    .object({
      error: z.literal("app_update_required"),
      min: z.string().max(64),
      latest: z.string().max(64).nullable(),
      download: z.string().max(2048),
      refusedVersion: z.string().max(64),
    })
    .optional(),
  updateBootstrap: droppable(
    z.object({
      seq: z.int().min(1),
      feedBaseUrl: z.string().max(2048),
      downloadUrl: z.string().max(2048).optional(),
      signature: z.string().max(256),
    }),
  ),
});
export type Settings = z.infer<typeof SettingsSchema>;

let store: JsonStore<Settings> | undefined;

/** The application's few lasting preferences. */
export function settings(): JsonStore<Settings> {
  store ??= new JsonStore(join(folder("userData"), "settings.json"), SettingsSchema, {});
  return store;
}

/** The language for a system language tag, when the creator has chosen none. */
export const systemLanguage = shellLocale;

type LanguageStore = { read(): unknown; write(locale: Locale): void };

/** The creator's choice of language, else the system's. */
export function languageSetting(stored: LanguageStore, system: () => string) {
  const listeners = new Set<(locale: Locale) => void>();

  const get = (): Locale => {
    const chosen = stored.read();
    return isLocale(chosen) ? chosen : systemLanguage(system());
  };

  return {
    get,

    choose(locale: Locale) {
      const before = get();
      if (stored.read() !== locale) stored.write(locale);
      if (locale === before) return;
      for (const listener of [...listeners]) listener(locale);
    },

    /** Returns a function that ends the listening. */
    onChange(listener: (locale: Locale) => void): () => void {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
}

let language: ReturnType<typeof languageSetting> | undefined;

export function appLanguage() {
  language ??= languageSetting(
    {
      read: () => settings().get().language,
      write: (locale) => settings().update({ language: locale }),
    },
    systemLocale,
  );
  return language;
}

/** The creator's choice, where the system speaks another language. */
export function chosenLanguage(): Locale | undefined {
  const spoken = shellLanguage();
  return spoken === systemLanguage(systemLocale()) ? undefined : spoken;
}

/** The language in which the main process shows its own texts. */
export function shellLanguage(): Locale {
  return shellLocale(appLanguage().get());
}
