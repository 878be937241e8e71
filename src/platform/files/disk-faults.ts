const DISK_FULL = ["ENOSPC", "EDQUOT"];
const NOT_ALLOWED = ["EACCES", "EPERM"];
/** The last one is what macOS says of a file that a cloud has only online and can't fetch now. */
const FAILING = ["EIO", "ENXIO", "ENODEV", "ESTALE", "Unknown system error -11"];
/** What is said of a network disk's or a cloud's files while their server is away. Of sites it is said, too. */
const SERVER_AWAY = ["EHOSTDOWN", "EHOSTUNREACH", "ENETUNREACH", "ENOTCONN", "ETIMEDOUT"];
/** What Node.js makes of Windows' words for the same, and for a cloud's file that can't be fetched now. */
const AWAY_ON_WINDOWS = ["UNKNOWN", "ECONNRESET"];
/** Calls that give a file another place, or take it away. */
const MOVES = ["rename", "unlink", "rmdir", "rm"];

export function isDiskFull(error: unknown): boolean {
  return DISK_FULL.includes((error as NodeJS.ErrnoException | null)?.code ?? "");
}

/** Windows says of what another program has open, or of a folder with such a file, that it allows no access. */
export function isInUse(error: unknown): boolean {
  const { code = "" } = error as NodeJS.ErrnoException;
  return code === "EBUSY" || (process.platform === "win32" && NOT_ALLOWED.includes(code));
}

/** What the disk refuses, and the user can mend, with the place where it is known. */
export function diskRefusal(error: unknown) {
  if (!(error instanceof Error) || !("syscall" in error)) return;
  const { code = "", path, dest } = error as NodeJS.ErrnoException & { dest?: string };
  const place = dest ?? path ?? "";
  if (isDiskFull(error)) return { kind: "diskFull", place } as const;
  if (code === "EROFS") return { kind: "readOnly", place } as const;
  // So Macs say of folders that they ask their user about, such as the desktop.
  const isPrivate = code === "EPERM" && process.platform === "darwin";
  if (isPrivate) return { kind: "private", place } as const;
  if (NOT_ALLOWED.includes(code)) return { kind: "noAccess", place } as const;
}

/** Windows moves, replaces and removes nothing that is open, nor a folder around it. */
function isOpen(error: unknown) {
  if (!(error instanceof Error) || !("syscall" in error)) return;
  const {
    code,
    syscall = "",
    path = "",
    dest: place = path,
  } = error as NodeJS.ErrnoException & {
    dest?: string;
  };
  const isMove = MOVES.includes(syscall) && isInUse(error);
  if (isMove || code === "EBUSY") return { kind: "inUse", place } as const;
}

/** A disk that fails is no refusal: nothing there needs to be allowed or freed. */
function failure(error: unknown) {
  if (!(error instanceof Error) || !("syscall" in error)) return;
  const { code = "", path: place = "" } = error as NodeJS.ErrnoException;
  const isOfFile = error.message.startsWith(`${code}:`); // of sites it is "connect CODE"
  const isAway = isOfFile && [...SERVER_AWAY, ...AWAY_ON_WINDOWS].includes(code);
  if (FAILING.includes(code) || isAway) return { kind: "failing", place } as const;
}

/**
 * An error that somebody will read: where the disk refused, it says what to do in place of the
 * system's own words, and keeps their code. Any other error stays as it is.
 */
export function explainDiskFault(error: unknown): unknown {
  const refusal = isOpen(error) ?? diskRefusal(error) ?? failure(error);
  if (!refusal) return error;
  const { kind, place } = refusal;
  const messages = {
    failing:
      "a disk gives errors, or a cloud can't be reached for a file that is only there: check the connection, then try again",
    diskFull: "the disk is full: free some space, then try again",
    readOnly: "the disk is read-only: choose another place",
    inUse:
      "it is open in a program, or being read here: close it there or wait a moment, then try again",
    private:
      "this Mac keeps that place private: allow it in System Settings, Privacy & Security, Files & Folders, then try again",
    noAccess: "the system refuses access: allow reading and writing there, then try again",
  };
  const where = place && kind !== "diskFull" ? ` ("${place}")` : "";
  const { code } = error as NodeJS.ErrnoException;
  return Object.assign(new Error(messages[kind] + where, { cause: error }), { code });
}
