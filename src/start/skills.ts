/*
 * Opens every source of skills and registers the requests that pages make of them. One store holds
 * the product's packages, and the themes read through it. The creator's own folders, the account
 * and skills from outside each have their own object. The set of tool ids is shared: the store
 * gets it here, and the caller fills it later.
 */
import { homedir } from "node:os";
import { join } from "node:path";
import { devEnv } from "../core/dev-env.ts";
import { scoped } from "../core/log.ts";
import { SITE_ORIGIN } from "../core/origins.ts";
import { reportProblem } from "../core/reports.ts";
import { defaultSession } from "../platform/browser/session.ts";
import { folder } from "../platform/identity.ts";
import { AccountSkills } from "../skills/account-skills.ts";
import { keepSkillsCurrent } from "../skills/keep-skills-current.ts";
import { ExternalSkills } from "../skills/outside/external-skills.ts";
import { registerExternalSkillsIpc } from "../skills/outside/external-skills-ipc.ts";
import { SkillInspections } from "../skills/outside/skill-inspections.ts";
import { extractSkillPage } from "../skills/outside/skill-page.ts";
import { OwnSkills } from "../skills/own-skills.ts";
import { siteGet } from "../skills/site-get.ts";
import { SkillStore } from "../skills/skill-store.ts";
import { registerSkillsIpc } from "../skills/skills-ipc.ts";
import { Themes } from "../skills/themes.ts";
import type { Site } from "./site.ts";

/** How old packages may be where nobody asks for fresh ones. */
export const SKILLS_FRESH_MS = 60 * 60_000;

const log = scoped("skills");

export type Skills = ReturnType<typeof startSkills>;

/** Opens the skills and themes: the product's own, the account's, the creator's folders, and those from outside. */
export function startSkills(site: Site) {
  const own = (name: string) => join(folder("userData"), name);
  // The variable replaces the home folder for the search below and in the returned `home`, so both
  // stay in agreement.
  const home = devEnv("TAVREN_SKILL_HOME") ?? homedir();
  const get = siteGet(SITE_ORIGIN, site.appRule.fetch);
  /** The tools that agents have here. Who starts them fills it. */
  const appToolIds = new Set<string>();

  const dir = own("skills");
  // The set is still empty here. Ids must be added to this same set, as a new one would never
  // reach the store.
  const store = new SkillStore({ dir, get, tools: appToolIds, log });
  // Works on the same folder as the store, so both must be given the same `dir`.
  const current = keepSkillsCurrent(store, {
    dir,
    siteOrigin: SITE_ORIGIN,
    cookies: defaultSession.cookies,
    report: reportProblem,
    log,
  });
  // The themes get functions and not the store, so they can reach only these five operations.
  const themes = new Themes({
    // Accepts packages up to 60 * 60,000 ms old, which is one hour; `sync` below takes no such
    // age.
    ensure: () => store.ensure(SKILLS_FRESH_MS),
    sync: () => store.sync(),
    names: async () => (await store.packages()).map(({ name }) => name),
    read: (path) => store.read(path),
    files: (name) => store.files(name),
  });
  // With a home of "/home/me" the first root is "/home/me/.claude/skills".
  const ownSkills = new OwnSkills({
    file: own("own-skills.json"),
    searchRoots: [".claude", ".codex", ".agents"].map((agent) => join(home, agent, "skills")),
  });
  const account = new AccountSkills({ get });
  const outsideDir = own("external-skills");
  const external = new ExternalSkills({ dir: outsideDir, log });
  // The quarantine lies inside the folder of the outside skills, and maintenance clears its
  // expired entries through this object.
  const inspections = new SkillInspections({
    quarantineDir: join(outsideDir, "quarantine"),
    skills: external,
    sources: { extractPage: (address, signal) => extractSkillPage(address, {}, signal) },
  });
  // `current.changed` tells of a change in own skills, and `onSkillsChanged` in the result is the
  // other end, where others listen.
  registerSkillsIpc({
    themes,
    own: ownSkills,
    account,
    external,
    ownSkillsChanged: current.changed,
    log,
  });
  registerExternalSkillsIpc(external, inspections);
  return {
    home,
    store,
    themes,
    own: ownSkills,
    account,
    external,
    inspections,
    appToolIds,
    onSkillsChanged: current.onChanged,
  };
}
