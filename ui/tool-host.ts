import { answerTool } from "./agent-tools.ts";

// The page is hidden, and has a project open for agents alone.
const [, , project = ""] = location.pathname.split("/").filter(Boolean);
const projectId = decodeURIComponent(project);
window.tavrenDesktop.agents?.serveTools(projectId, (request) => answerTool(projectId, request));
