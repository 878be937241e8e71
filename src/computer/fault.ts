/** An error that agents know by its code, with which its message begins. */
export class CodedError extends Error {
  readonly code: string;

  constructor(code: string, text: string) {
    super(`${code}: ${text}`);
    this.code = code;
  }
}
