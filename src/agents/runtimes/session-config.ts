/*
 * Holds what an agent last reported of one session's modes and options, and turns the studio's
 * wishes into requests in the agent's own ids. Reports come in through `opened` and `noteOptions`,
 * which replace the held state. The apply methods compare a wish with that state, ask for a change
 * through `change` where one is needed, and note the result. `opened` has to come first: before it
 * nothing counts as offered, so no wish can be met.
 */
import { faultMessage } from "../../core/log.ts";
import type { Logger } from "../../platform/log.ts";
import { asList, asRecord, asText } from "./loosely.ts";
import type { AgentEffort, AgentMode, AgentSpec, ModelList, ModelOption } from "./records.ts";

/**
 * From lowest to highest; the position is the rank. A name that isn't in the list ranks as -1.
 */
const EFFORT_ORDER = ["none", "minimal", "low", "medium", "high", "xhigh", "max"];

/** A setting that is chosen from a list. Not all that an agent reports are. */
type Setting = { id: string; category: string; current: string; choices: ModelOption[] };

/** What an agent says of a session when it opens it, and again when something changes. */
type Reported = { modes?: unknown; configOptions?: unknown; models?: unknown };

type Needs = {
  /**
   * `mode` and `config` don't exclude each other: an agent whose plan has both gets both requests.
   */
  plan: AgentSpec["plan"];
  log: Pick<Logger, "info" | "warn">;
  /** Asks the agent to change its session. */
  change(method: string, params: object): Promise<Record<string, unknown>>;
  onModels(models: ModelList): void;
};

/** The mode, the model and the effort of one session, in the agent's own terms. */
export class SessionConfig {
  #needs: Needs;
  /**
   * Holds the options of type "select", while `optionIds` lists the ids of options of other types
   * too.
   */
  #settings: Setting[] = [];
  optionIds: string[] = [];
  availableModes: string[] = [];
  currentModeId = "";

  constructor(needs: Needs) {
    this.#needs = needs;
  }

  opened({ modes, configOptions, models }: Reported) {
    const { availableModes, currentModeId } = asRecord(modes);
    this.availableModes = ids(asList(availableModes).map((mode) => asRecord(mode).id));
    this.currentModeId = asText(currentModeId);
    this.noteOptions(configOptions, models);
  }

  /**
   * Nothing is merged: an option that the new report leaves out is no longer known. `onModels`
   * isn't called when the report names no models, so its receiver keeps the list it had.
   */
  noteOptions(configOptions: unknown, models?: unknown) {
    this.optionIds = ids(asList(configOptions).map((option) => asRecord(option).id));
    this.#settings = readSettings(configOptions);
    const offered = modelsOf({ configOptions, models });
    if (offered) this.#needs.onModels(offered);
  }

  async applyMode(mode: AgentMode) {
    // `change` is called here without its object, so the function handed in must not rely on
    // `this`.
    const { plan, log, change } = this.#needs;
    if (plan.mode) {
      const modeId = plan.mode[mode];
      if (!this.availableModes.includes(modeId)) {
        log.info(`mode ${modeId} unavailable; its requests are answered here`);
      } else if (this.currentModeId !== modeId) {
        // The new mode is noted after the agent has accepted it. When the request rejects, the old
        // id stays, and a later call tries again.
        await change("session/set_mode", { modeId });
        this.currentModeId = modeId;
      }
    }
    if (plan.config) {
      const { id, [mode]: value } = plan.config;
      const setting = this.#settings.find((one) => one.id === id);
      // This also covers an agent that has no setting with this id.
      if (!setting?.choices.some((choice) => choice.id === value)) {
        log.info(`config ${id}=${value} unavailable; relying on broker policy`);
      } else if (setting.current !== value) {
        await this.#choose(setting, value);
      }
    }
  }

  /** Whether the agent has the model. */
  async applyModel(model: string, { unlessCurrent = false } = {}): Promise<boolean> {
    const setting = this.#settings.find(({ id }) => id === "model");
    const offered = setting?.choices.map(({ id }) => id) ?? [];
    const value = pickModel(offered, model);
    if (!setting || !value) {
      const choices = offered.join(", ") || "no model choice";
      this.#needs.log.info(`model ${model} is not offered (${choices}); the runtime's own stays`);
      return false;
    }
    // By default the request is sent even when the value is already current. Either way the answer
    // is true, since the model is offered.
    if (!unlessCurrent || setting.current !== value) await this.#choose(setting, value);
    return true;
  }

  /** The nearest effort that the session's model has. */
  async applyEffort(effort: AgentEffort) {
    // Found by category and not by id, unlike the model, so the option's id may differ from agent
    // to agent.
    const setting = this.#settings.find(({ category }) => category === "thought_level");
    const value = pickEffort(setting?.choices.map(({ id }) => id) ?? [], effort);
    if (!setting || !value || setting.current === value) return;
    // A refused effort ends in a warning, and the session goes on with the one it has. A refused
    // mode or model rejects to the caller.
    try {
      await this.#choose(setting, value);
    } catch (error) {
      this.#needs.log.warn(`reasoning effort ${value} not applied: ${faultMessage(error)}`);
    }
  }

  /**
   * An answer with `configOptions` replaces all settings, because one choice can change the
   * others: another model may have other efforts. `setting` is then no longer the held object, so
   * its `current` is written just when the answer has no options.
   */
  async #choose(setting: Setting, value: string) {
    const params = { configId: setting.id, value };
    const { configOptions } = await this.#needs.change("session/set_config_option", params);
    if (configOptions) this.noteOptions(configOptions);
    else setting.current = value;
  }
}

const ids = (values: unknown[]) => values.map(asText).filter(Boolean);

/**
 * Choices may stand alone or in groups, one level deep: `[{ value: "a" }, { options: [{ value: "b"
 * }] }]` gives a and b. Those without a value are dropped.
 */
function readSettings(configOptions: unknown): Setting[] {
  const options = asList(configOptions).map(asRecord);
  return options
    .filter(({ type }) => type === "select")
    .map((option) => ({
      id: asText(option.id),
      category: asText(option.category),
      current: asText(option.currentValue),
      choices: asList(option.options)
        .map(asRecord)
        .flatMap((one) => (Array.isArray(one.options) ? one.options.map(asRecord) : [one]))
        .map(({ value, name, description }) => choice(value, name, description))
        .filter(({ id }) => id),
    }));
}

/** The models that an agent offers, null when it doesn't say. */
export function modelsOf({ configOptions, models }: Reported): ModelList | null {
  // The option called "model" goes before the separate `models` record, as it is also the one
  // through which `applyModel` chooses.
  const setting = readSettings(configOptions).find(({ id }) => id === "model");
  if (setting && setting.choices.length > 0) return modelList(setting.choices, setting.current);
  const { availableModels, currentModelId } = asRecord(models);
  const options = asList(availableModels)
    .map(asRecord)
    .map(({ modelId, name, description }) => choice(modelId, name, description))
    .filter(({ id }) => id);
  // Null and not an empty list, so that `noteOptions` doesn't announce a list without models.
  return options.length > 0 ? modelList(options, asText(currentModelId)) : null;
}

/**
 * `current` is left out when it is empty, so a reader finds either a real id or no field.
 */
const modelList = (options: ModelOption[], current: string): ModelList => ({
  options,
  ...(current && { current }),
});

function choice(id: unknown, name: unknown, description: unknown): ModelOption {
  return {
    id: asText(id),
    name: asText(name) || asText(id),
    ...(asText(description) && { description: asText(description) }),
  };
}

/** The very model that is asked for, or the first whose id holds the wish. */
function pickModel(offered: string[], wish: string): string | undefined {
  // The exact id is sought in the whole list first. With "sonnet-mini" and "sonnet" offered,
  // "sonnet" gets the second, but "Sonnet" gets the first, as only the search for a part ignores
  // case.
  const part = wish.toLowerCase();
  return offered.find((id) => id === wish) ?? offered.find((id) => id.toLowerCase().includes(part));
}

/** The highest effort that isn't above the wish, else the lowest. */
export function pickEffort(offered: string[], wish: string): string | undefined {
  // An exact match needs no rank, so an effort that the order doesn't list can still be chosen by
  // its own name.
  if (offered.includes(wish)) return wish;
  const rank = (effort: string) => EFFORT_ORDER.indexOf(effort.toLowerCase());
  const known = offered.filter((effort) => rank(effort) >= 0).sort((a, b) => rank(a) - rank(b));
  // With low, medium and high offered, "max" gives high. With medium and high offered, "low" has
  // nothing at or below it and gives medium. When no offered effort has a rank, the result is
  // undefined.
  return known.findLast((effort) => rank(effort) <= rank(wish)) ?? known[0];
}
