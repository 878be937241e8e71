/*
 * Joins the answer maps of the separate areas into one type and looks up a channel's answer in it.
 * A new area's map has to be added to the intersection, or its channels answer unknown.
 */
import type { Invocation } from "../payloads/payloads.ts";
import type { AgentAnswers } from "./agents.ts";
import type { AnalysisAnswers } from "./analysis.ts";
import type { ConnectorAnswers } from "./connectors.ts";
import type { DocumentAnswers } from "./documents.ts";
import type { DreaminaAnswers } from "./dreamina.ts";
import type { ExportAnswers } from "./exports.ts";
import type { MediaAnswers } from "./media.ts";
import type { ModelAnswers } from "./models.ts";
import type { PanelAnswers } from "./panel.ts";
import type { ProjectAnswers } from "./projects.ts";
import type { ScanAnswers } from "./scans.ts";
import type { SkillAnswers } from "./skills.ts";
import type { StageAnswers } from "./stages.ts";
import type { SystemAnswers } from "./system.ts";

/** What the handler of each channel answers. Only types: pages read these files too. */
type Answers = AgentAnswers &
  AnalysisAnswers &
  ConnectorAnswers &
  DocumentAnswers &
  DreaminaAnswers &
  ExportAnswers &
  MediaAnswers &
  ModelAnswers &
  PanelAnswers &
  ProjectAnswers &
  ScanAnswers &
  SkillAnswers &
  StageAnswers &
  SystemAnswers;

/**
 * Unknown forces callers to narrow the answer of an unlisted channel. A union of channels gives
 * the union of their answers.
 */
export type Answer<Channel extends Invocation> = Channel extends keyof Answers
  ? Answers[Channel]
  : unknown;
