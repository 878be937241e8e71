/** Puts words before an error's own, and keeps its code. */
export function because(what: string, error: unknown): Error {
  const { code } = error as NodeJS.ErrnoException;
  return Object.assign(
    new Error(`${what}: ${messageOf(error)}`, { cause: error }),
    code && { code },
  );
}

export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}
