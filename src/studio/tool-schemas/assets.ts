import { arr, enumOf, obj, say, str, type ToolSchema } from "./builders.ts";

export const ASSET_TOOLS = {
  get_icons: {
    description: say(
      'Fetches inline SVG icons for component markup by name: kind "icon" takes Lucide names in kebab-case, kind "brand" takes Simple Icons names.',
      "An unknown name returns the closest matches: pick one of them, or design without an icon.",
      "Never draw semantic icons by hand, and never use emoji.",
    ),
    inputSchema: obj({ names: arr(str(), { minItems: 1 }), kind: enumOf(["icon", "brand"]) }, [
      "names",
    ]),
  },
} satisfies Record<string, ToolSchema>;
