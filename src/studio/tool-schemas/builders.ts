/** A JSON Schema. Agents see its keywords in the order in which they stand here. */
export type Schema = { readonly [keyword: string]: unknown };

export type ToolSchema = {
  /** What the tool does and the rules that an agent keeps with it. */
  description: string;
  inputSchema: Schema;
  /** Fields that the tool doesn't take, each with the sentence that names the right one. */
  redirects?: Readonly<Record<string, string>>;
};

/** Marks each tool, or action of a tool, that spends the creator's credits. */
export const CHARGE_MARKER = "[CHARGES the user's Tavren account.]";

/** A description is written with one sentence a line. */
export const say = (...sentences: string[]) => sentences.join(" ");

const described = (description?: string) => (description ? { description } : {});

export function obj(
  properties: Readonly<Record<string, Schema>>,
  required: readonly string[] = [],
  description?: string,
): Schema {
  return {
    type: "object",
    additionalProperties: false,
    properties,
    required,
    ...described(description),
  };
}

export function str(description?: string): Schema {
  return { type: "string", ...described(description) };
}

export function num(description?: string, { min, max }: { min?: number; max?: number } = {}) {
  const schema: Schema = {
    type: "number",
    ...described(description),
    ...(min === undefined ? {} : { minimum: min }),
    ...(max === undefined ? {} : { maximum: max }),
  };
  return schema;
}

export function int(description?: string, min = 0): Schema {
  return {
    type: "integer",
    minimum: min,
    ...(description === undefined ? {} : { description }),
  };
}

export function bool(description?: string): Schema {
  return { type: "boolean", ...described(description) };
}

export function enumOf(values: readonly string[], description?: string): Schema {
  return { type: "string", enum: [...values], ...described(description) };
}

/** A choice of which some values are no longer offered, though still understood. */
export function currentOf(
  values: readonly string[],
  current: readonly string[],
  description?: string,
): Schema {
  const legacyEnum = values.filter((value) => !current.includes(value));
  return { ...enumOf(current, description), legacyEnum };
}

export function orNull(schema: Schema, description?: string): Schema {
  return { anyOf: [schema, { type: "null" }], ...described(description) };
}

export function arr(items: Schema, extra: Schema = {}): Schema {
  return { type: "array", items, ...extra };
}

export function ids(description?: string): Schema {
  return arr(str(), { minItems: 1, ...described(description) });
}

/** A position on the timeline; `words` say which, such as "Start". */
export const FRAME = (words: string) => int(`${words}, timeline frame.`);
