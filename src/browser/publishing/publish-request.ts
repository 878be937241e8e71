import type {
  ChallengeDetector,
  FieldConsistencyRule,
  PublishIntent,
} from "../adapters/adapter-document.ts";
import type { UploadContext } from "../tools/upload-sources.ts";

/** A film for one of the creator's accounts. */
export type PublishRequest = {
  platform: string;
  /** May be left out when the platform has only one. */
  accountId?: string | undefined;
  intent: PublishIntent;
  videoAssetId: string;
  coverAssetId?: string | undefined;
  title?: string | undefined;
  description: string;
  tags?: string[] | undefined;
  visibility?: "public" | "private" | "friends" | undefined;
  /** As the platform's own field takes it. */
  scheduledAt?: string | undefined;
  authContext: UploadContext;
};

export type PublishPhase =
  | "initializing"
  | "authenticating"
  | "awaiting_verification"
  | "uploading_video"
  | "uploading_cover"
  | "filling_form"
  | "verifying_consistency"
  | "submitting"
  | "completed";

export type PublishProgress = {
  fraction: number;
  phase: PublishPhase;
  /** Nothing goes on until the creator has done something in the account's page. */
  awaitingCreatorAction?: {
    reason: ChallengeDetector["kind"];
    platform: string;
    accountName: string;
  };
};

export type PublishRunResult = {
  outcome: "published" | "draft_saved" | "handed_off" | "handed_off_due_to_mismatch";
  platform: string;
  accountId: string;
  accountName: string;
  /** What was really done. */
  effectiveIntent: PublishIntent;
  downgradedByPolicy?: true;
  mismatchedFields?: FieldConsistencyRule["field"][];
  postId?: string;
  draftId?: string;
  shareUrl?: string;
};
