/*
 * Declares with zod what messages about agents may hold: setup, sessions, prompts, threads, tool
 * answers and generation. The field rules at the top are shared by the schemas below, so a changed
 * limit applies wherever that field is named. Plain objects drop fields they don't know, while
 * strict ones refuse the payload because of them.
 */
import { z } from "zod";
import {
  anyRecord,
  openRecord,
  plainPath,
  agentProjectId as projectId,
  text,
  uuid,
  word,
} from "./fields.ts";

const agentId = z.enum(["codex", "claude", "workbuddy", "gemini", "antigravity", "tavren"]);
const sessionId = uuid;
/**
 * Already optional here, so a schema that names it also takes a payload without it.
 */
const chatId = word(1, 64).optional();
const model = text(1, 100);
const effort = z.enum(["low", "medium", "high"]);
/**
 * Null passes but absence doesn't, so an answer that picks no option has to say so outright.
 */
const optionId = text(0, 200).nullable();

/**
 * The whole payload may be undefined, but null is refused.
 */
export const AgentsList = z.object({ fresh: z.boolean().optional() }).optional();
export const AgentRef = z.object({ agentId });
export const AgentAuthenticate = z.object({ agentId, methodId: text(1, 100) });
export const AgentConnect = z.strictObject({ agentId });
export const AgentInstall = AgentConnect;
export const AgentCancelSetup = AgentConnect;
export const AgentRefreshModels = AgentConnect;

export const AgentSessionCreate = z.object({
  agentId,
  projectId,
  mode: z.enum(["plan", "edit"]).optional(),
  model: model.optional(),
  effort: effort.optional(),
  fresh: z.boolean().optional(),
  chatId,
});
export type AgentSessionCreate = z.infer<typeof AgentSessionCreate>;

/**
 * Text may be empty only when skills are named: "" alone is refused, "" with ["cut"] passes. The
 * list needs at least one entry because an empty array is truthy and would satisfy the check at
 * the end. A skill name has no slash, backslash, control character or leading dot, so ".." is
 * refused.
 */
export const AgentPrompt = z
  .object({
    sessionId,
    text: text(0, 200_000),
    images: z
      .array(
        z.object({
          data: text(1, 16_000_000),
          mimeType: z.enum(["image/jpeg", "image/png", "image/webp"]),
        }),
      )
      .max(12)
      .optional(),
    skills: z
      .array(text(1, 128, /^(?!\.)[^/\\\p{Cc}]+$/u))
      .min(1)
      .optional(),
  })
  .refine((message) => message.text || message.skills, "a message needs text or a skill");
export type AgentPrompt = z.infer<typeof AgentPrompt>;

export const AgentSessionId = z.object({ sessionId });
export const AgentApprove = z.object({ sessionId, approvalId: uuid, optionId });
export const AgentSetModel = z.object({ sessionId, model });
export const AgentSetEffort = z.object({ sessionId, effort });
export const AgentSessions = z.object({ projectId: projectId.optional() }).optional();

export const AgentConfirmations = z.strictObject({
  spendCredits: z.enum(["ask", "allow"]).optional(),
});
export type AgentConfirmations = z.infer<typeof AgentConfirmations>;

/**
 * Null and absence both pass for each choice and remain distinct after parsing.
 */
export const AgentGenerationModels = z.strictObject({
  imageModelId: model.nullish(),
  videoModelId: model.nullish(),
  speechModelId: model.nullish(),
  musicModelId: model.nullish(),
  speechVoiceId: text(1, 200).nullish(),
});
export type AgentGenerationModels = z.infer<typeof AgentGenerationModels>;

export const AgentSkillSettings = z.strictObject({ fromTerminal: z.boolean().optional() });
export type AgentSkillSettings = z.infer<typeof AgentSkillSettings>;

export const AgentSkills = z.object({ projectId, agentId });
export const AgentOpenFile = z.strictObject({ projectId, path: plainPath });

export const AgentProject = z.object({ projectId });
export const AgentThreadRef = z.object({ projectId, chatId });
/**
 * The limit of 8,388,608 counts UTF-16 units, so the text can take more bytes than that once
 * encoded.
 */
export const AgentThreadSave = z.object({ projectId, text: text(0, 8 * 1024 * 1024), chatId });

export const AgentToolsServe = z.object({ projectId, on: z.boolean() });
export const AgentProjectClaim = z.object({ projectId });

/**
 * The value of handled picks the branch to check. With false, a response is neither required nor
 * checked, and it is dropped, so even a response of 5 passes. With true it must be present, either
 * as null or as a JSON-RPC 2.0 record, whose further members are kept.
 */
export const AgentToolAnswer = z.discriminatedUnion("handled", [
  z.object({
    callId: uuid,
    handled: z.literal(true),
    response: openRecord({
      jsonrpc: z.literal("2.0"),
      id: z.union([z.string(), z.number(), z.null()]),
    }).nullable(),
  }),
  z.object({ callId: uuid, handled: z.literal(false) }),
]);
export type AgentToolAnswer = z.infer<typeof AgentToolAnswer>;

export const AgentGenerate = z.strictObject({
  requestId: uuid,
  projectId: text(1, 200),
  name: z.enum([
    "generate_image",
    "generate_video",
    "generate_speech",
    "generate_audio",
    "wait_jobs",
  ]),
  args: anyRecord,
});
export type AgentGenerate = z.infer<typeof AgentGenerate>;

export const AgentGenerateAnswer = z.strictObject({ requestId: uuid, approvalId: uuid, optionId });
export const AgentGenerateStop = z.strictObject({ requestId: uuid });
