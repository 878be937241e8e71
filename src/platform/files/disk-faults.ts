const DISK_FULL = ["ENOSPC", "EDQUOT"];
const NOT_ALLOWED = ["EACCES", "EPERM"];

export function isDiskFull(error: unknown): boolean {
  return DISK_FULL.includes((error as NodeJS.ErrnoException | null)?.code ?? "");
}

/**
 * An error that somebody will read: where the disk refused, it says what to do in place of the
 * system's own words, and keeps their code. Any other error stays as it is.
 */
export function explainDiskFault(error: unknown): unknown {
  if (!(error instanceof Error) || !("syscall" in error)) return error;
  const { code = "", path, dest } = error as NodeJS.ErrnoException & { dest?: string };
  const place = dest ?? path;
  const at = place ? ` at "${place}"` : "";
  const explained = (message: string) =>
    Object.assign(new Error(message, { cause: error }), { code });
  if (isDiskFull(error)) {
    return explained("the disk is full: free some space, then try again");
  }
  if (code === "EROFS") {
    return explained(`nothing can be written${at}: the disk is read-only. Choose another place`);
  }
  if (NOT_ALLOWED.includes(code)) {
    return explained(
      `the system refuses access${at}: allow reading and writing there, then try again`,
    );
  }
  return error;
}
