import { isExternalSkillId } from "../../core/skill-names.ts";
import { parse } from "../../platform/files/read-files.ts";
import { asRecord, asText } from "../runtimes/loosely.ts";
import type { LocalTool } from "../tool-server/tool-contract.ts";
import type { SkillTaint } from "./skill-taint.ts";

/** The tools by which a session can get to a skill from outside. */
const BRINGING = ["read_skill", "install_external_skill", "manage_external_skills"];

/** Notes which skills from outside a session gets by a tool. Only the tool's call changes. */
export function wrapSkillTaintTracking(tool: LocalTool, taint: Pick<SkillTaint, "noteSkillUsed">) {
  if (!BRINGING.includes(tool.name)) return;
  const call = tool.call.bind(tool);
  tool.call = async (args, ctx, signal, approvalOption) => {
    const content = await call(args, ctx, signal, approvalOption);
    const text = content.find((part) => part.type === "text")?.text ?? "";
    const receipt = asRecord(parse(text));
    const ids = [
      asRecord(receipt.skill).id,
      asRecord(asRecord(receipt.data).skill).id,
      asText(asRecord(args).id).trim(),
    ];
    const id = ids.find((one) => typeof one === "string");
    if (receipt.ok === true && isExternalSkillId(asText(id))) {
      taint.noteSkillUsed(ctx.sessionId, asText(id));
    }
    return content;
  };
}
