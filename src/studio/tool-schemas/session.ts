import { int, obj, say, str, type ToolSchema } from "./builders.ts";

export const SESSION_TOOLS = {
  list_skills: {
    description: say(
      "Lists studio skills, metadata only: Tavren's official skills (editing craft for directing, speech, captions, visuals, sound and montage) and the account's private and community skills.",
      "Themes, the look of a video, are read with read_theme.",
    ),
    inputSchema: obj({
      query: str("Filter on title or summary."),
      limit: int("The most results.", 1),
    }),
  },
  read_skill: {
    description: say(
      "Reads one studio skill as Markdown by its exact id from list_skills.",
      "An official skill that has reference files lists their topics (references): pass one of them as reference to read that file instead.",
    ),
    inputSchema: obj(
      {
        id: str("The exact skill id."),
        reference: str('A reference topic that the skill lists, such as "continuity".'),
      },
      ["id"],
    ),
  },
} satisfies Record<string, ToolSchema>;
