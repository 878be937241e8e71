import type { ModelPackageState } from "../../core/answers/models.ts";

export type Failure = NonNullable<ModelPackageState["failure"]>;

const DISK_FAULTS = new Set(["ENOSPC", "EACCES", "EPERM", "EROFS", "EDQUOT"]);

/** Why a try to download something came to nothing. */
export class DownloadFault extends Error {
  readonly failure: Failure;
  /** Whether a further try may do better. */
  readonly isPassing: boolean;

  constructor(failure: Failure, message: string, isPassing = failure !== "unavailable") {
    super(message);
    this.failure = failure;
    this.isPassing = isPassing;
  }

  static from(error: unknown): DownloadFault {
    if (error instanceof DownloadFault) return error;
    if (error instanceof ModelUnavailable) {
      return new DownloadFault(error.failure, error.message, false);
    }
    const { message, code } = Object(error) as NodeJS.ErrnoException;
    const isDisk = DISK_FAULTS.has(code ?? "");
    return new DownloadFault(isDisk ? "disk" : "offline", message ?? String(error), !isDisk);
  }
}

/** What those hear who wait for a model package that doesn't come. */
export class ModelUnavailable extends Error {
  override readonly name = "ModelUnavailable";
  readonly id: string;
  readonly failure: Failure;

  constructor(id: string, failure: Failure, message: string) {
    super(message);
    this.id = id;
    this.failure = failure;
  }
}
