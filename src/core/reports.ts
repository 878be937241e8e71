// No crash report service is connected yet: reports are never on, so these functions do nothing.

export function startCrashReports() {}

export function reportsOn(): boolean {
  return false;
}

/** Puts the account on all later reports, or takes it off them. */
export function reportAs(_accountId: string | null) {}

type Extra = Record<string, unknown>;

export function reportProblem(_message: string, _extra?: Extra, _tags?: Record<string, string>) {}

export function reportFault(_error: unknown, _where: string, _extra?: Extra) {}

/** For a fault that ends the application: waits for the report to leave. */
export async function reportFatal(_error: unknown, _where: string) {}
