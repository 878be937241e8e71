import { bool, CHARGE_MARKER, enumOf, int, obj, say, str, type ToolSchema } from "./builders.ts";
import { VOICE_LANGUAGES } from "./choices.ts";

export const GENERATION_TOOLS = {
  manage_voices: {
    description: say(
      "Manages the voices of generate_speech.",
      '"list" returns candidates with stable voice ids, filtered by language or query, and this account\'s prices for cloning and designing.',
      `"clone" (${CHARGE_MARKER}) creates a voice from an owned sound asset; it requires consentConfirmed true, after the user has explicitly confirmed owning the voice.`,
      `"design" (${CHARGE_MARKER}) creates a voice from a text description.`,
      '"delete" removes one of the user\'s voices.',
    ),
    inputSchema: obj(
      {
        action: enumOf(["list", "clone", "design", "delete"]),
        language: enumOf(VOICE_LANGUAGES),
        query: str(),
        limit: int('For "list": the most results.', 1),
        modelId: str(
          'For "list" or "clone": a speech model id; ElevenLabs models speak and clone ElevenLabs voices ("elevenlabs:<id>", any language), MiniMax models speak and clone MiniMax voices.',
        ),
        audioAssetId: str('For "clone": the owned sound asset.'),
        name: str(),
        consentConfirmed: bool('For "clone": the user\'s explicit consent.'),
        preprocess: bool('For "clone": denoise a noisy sample.'),
        prompt: str('For "design": 1–200 characters.'),
        voiceId: str('For "delete".'),
      },
      ["action"],
    ),
  },
} satisfies Record<string, ToolSchema>;
