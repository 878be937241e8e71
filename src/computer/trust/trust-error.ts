import { CodedError } from "../fault.ts";

type Code = "SHELL_LAUNCH_BLOCKED" | "SENSITIVE_APP_BLOCKED" | "SENSITIVE_CREDENTIAL_FIELD";

/** A step that no agent may take, whatever the creator allows. */
export class ComputerTrustError extends CodedError {
  override name = "ComputerTrustError";

  constructor(code: Code, text: string) {
    super(code, text);
  }
}
