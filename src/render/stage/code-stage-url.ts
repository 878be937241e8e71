import { WORK_SCHEME } from "../../core/schemes.ts";
import { LIVE_HOST_QUERY_PARAM } from "../work-folders/live-host.ts";

/** The address of a code stage's page; a live one gets the bridge to the editor. */
export function buildCodeStageUrl(
  token: string,
  entry: string,
  { query = "", liveHost }: { query?: string | undefined; liveHost: boolean },
): string {
  const path = entry.split("/").map(encodeURIComponent).join("/");
  const parameters = new URLSearchParams(query.trim());
  parameters.delete(LIVE_HOST_QUERY_PARAM);
  if (liveHost) parameters.append(LIVE_HOST_QUERY_PARAM, "1");
  const text = parameters.toString();
  return `${WORK_SCHEME}://${token}/${path}${text && `?${text}`}`;
}
