/*
 * Connects pages to the stores of themes and skills, and turns what those stores hold into one
 * kind of listing. The handlers that add, adopt or forget a skill wait for the store first and
 * then run the shared `changed`, which calls `ownSkillsChanged` and sends a message to the open
 * windows. A change among external skills takes the same path. That message carries no list, so a
 * page has to ask again to see what is there now.
 */
import type { AccountSkillListing, OwnSkillListing } from "../core/answers/skills.ts";
import { handle } from "../core/handle.ts";
import { IPC } from "../core/ipc-table.ts";
import { faultMessage } from "../core/log.ts";
import { send } from "../platform/browser/ipc.ts";
import { allWindows, windowOf } from "../platform/browser/windows.ts";
import { openDialog } from "../platform/dialogs.ts";
import type { Logger } from "../platform/log.ts";
import type { AccountSkillRow, AccountSkills } from "./account-skills.ts";
import { toDesktopSkill } from "./outside/external-record.ts";
import type { ExternalSkills } from "./outside/external-skills.ts";
import type { OwnSkills } from "./own-skills.ts";
import { NotASkill, type OwnSkill } from "./skill-folder.ts";
import type { Themes } from "./themes.ts";

type Needs = {
  themes: Themes;
  own: OwnSkills;
  account: AccountSkills;
  external: Pick<ExternalSkills, "listAll" | "onChange">;
  /** Agents have to hear of every change, too. */
  ownSkillsChanged(): void;
  log: Pick<Logger, "warn">;
};

/** Answers what pages ask of skills and themes. */
export function registerSkillsIpc(needs: Needs) {
  const { themes, own, account, external, ownSkillsChanged, log } = needs;
  const changed = () => {
    ownSkillsChanged();
    broadcastSkillsChanged();
  };
  external.onChange(changed);

  handle(IPC.themesList, (_call, options) => themes.list({ fresh: options?.fresh }));

  handle(IPC.skillsList, async () => {
    // The catch sits on this promise itself, so a failure here becomes an empty list and a
    // warning, and the other sources are still shown.
    const saved = account.list().catch((error) => {
      log.warn(`the account's skills are left out: ${faultMessage(error)}`);
      return [];
    });
    const installed = external.listAll().catch((error) => {
      log.warn(`external skills are left out: ${faultMessage(error)}`);
      return [];
    });
    // Own skills have no such fallback: if `own.list()` fails, the whole answer fails. The order
    // of the spread below is the order a page receives.
    const [accounts, others, owns] = await Promise.all([saved, installed, own.list()]);
    return [...accounts.map(accountSkill), ...others.map(toDesktopSkill), ...owns.map(ownSkill)];
  });

  handle(IPC.skillsAdd, async ({ sender }) => {
    const picked = await openDialog({ parent: windowOf(sender), folders: true });
    // A dialog that was closed, or that gave no folder, ends here with null, and nobody is told of
    // a change.
    if (!picked?.[0]) return null;
    const skill = await own.add(picked[0]).catch((error) => {
      throw error instanceof NotASkill ? new Error(error.reason) : error; // the page has words for it
    });
    // Reached after the store has succeeded, so a page that asks again on this message finds the
    // new skill.
    changed();
    return ownSkill(skill);
  });

  handle(IPC.skillsAdopt, async (_call, { id }) => {
    const skill = await own.adopt(id);
    changed();
    return ownSkill(skill);
  });

  handle(IPC.skillsForget, async (_call, { id }) => {
    await own.forget(id);
    changed();
  });
}

/** Tells all pages that there are other skills or themes now. */
export function broadcastSkillsChanged() {
  for (const { page } of allWindows()) send(page, IPC.skillsChanged);
}

function accountSkill({ id, title, line, defaultPrompt }: AccountSkillRow): AccountSkillListing {
  return {
    id,
    name: title,
    description: line,
    source: "account",
    ...(defaultPrompt && { defaultPrompt }),
  };
}

function ownSkill({ id, name, description, added, path }: OwnSkill): OwnSkillListing {
  return { id, name, description, source: "own", added, path };
}
