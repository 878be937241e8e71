/** The account can't be used until the creator has signed in to it again. */
export class DreaminaSignInRequired extends Error {
  override name = "DreaminaSignInRequired";

  constructor() {
    super("dreamina-canvas needs the creator to sign in again");
  }
}

/** "unfetched" is what has been made and paid for. */
type Reason = "sign-in" | "entitlement" | "unpriced" | "stopped" | "unfetched" | "failed";

/** Why nothing was made, in words for the agent. */
export class DreaminaFailure extends Error {
  override name = "DreaminaFailure";
  readonly reason: Reason;

  constructor(reason: Reason, message: string) {
    super(message);
    this.reason = reason;
  }
}
