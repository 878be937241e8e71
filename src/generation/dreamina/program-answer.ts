import { asRecord, asText } from "../../agents/runtimes/loosely.ts";
import { isRecord } from "../../core/payloads/fields.ts";
import { parse } from "../../platform/files/read-files.ts";

/** What the program's exit codes mean. Any other is a failure, of which the answer tells more. */
export const DREAMINA_EXIT = {
  success: 0,
  /** The credits must be confirmed first. */
  approval: 10,
  signIn: 11,
  entitlement: 13,
  /** The wait ended before what it waited for. */
  notFinished: 20,
};

type Json = Record<string, unknown>;
export type DreaminaError = { code: number; message: string; reason?: string };

/** `raw` is the whole answer, as far as the program gave one. */
export type DreaminaCliResult = { exitCode: number; raw: Json | null } & (
  | { ok: true; data?: Json }
  | { ok: false; error: DreaminaError }
);

/** Reads what a run of the program has printed. */
export function parseDreaminaOutput(
  exitCode: number,
  stdout: string,
  stderr: string,
): DreaminaCliResult {
  const said = envelopeOf(stdout);
  const hasFailed = said !== null && (said.ok === false || Boolean(said.error));
  if (exitCode === DREAMINA_EXIT.success && said && !hasFailed) {
    return { exitCode, ok: true, ...(isRecord(said.data) && { data: said.data }), raw: said };
  }
  const raw = hasFailed ? said : (envelopeOf(stderr) ?? said);
  const message = exitCode === 0 ? "no answer" : `exit ${exitCode}`;
  const error = errorOf(raw) ?? { code: exitCode, message };
  return { exitCode: exitCode || 1, ok: false, error, raw };
}

/** The last JSON object that was printed; other lines may stand around it. */
export function envelopeOf(text: string): Json | null {
  const whole = parse(text.trim());
  if (whole !== null) return isRecord(whole) ? whole : null;
  const lines = text.split(/\r?\n/).filter((line) => line.trimStart().startsWith("{"));
  return lines.reverse().map(parse).find(isRecord) ?? null;
}

function errorOf(envelope: Json | null): DreaminaError | null {
  if (!isRecord(envelope?.error)) return null;
  const { code, message, reason } = envelope.error;
  const number = typeof code === "string" || typeof code === "number" ? Number(code) : 0;
  return {
    code: Number.isFinite(number) ? number : 0,
    message: asText(message),
    ...(typeof reason === "string" && { reason }),
  };
}

/** What went wrong, in the program's own words. */
export function detailOf(result: DreaminaCliResult): string {
  return (!result.ok && result.error.message) || `exit ${result.exitCode}`;
}

export const dataOf = (result: DreaminaCliResult): Json => asRecord(result.ok && result.data);
