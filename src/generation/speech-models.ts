/** The site's own speech models. */
export const TAVREN_SPEECH_MODELS = [
  "speech-2.8-hd",
  "speech-2.8-turbo",
  "speech-2.6-hd",
  "speech-2.6-turbo",
  "speech-02-hd",
  "speech-02-turbo",
  "elevenlabs-v4",
  "elevenlabs-v4-turbo",
];

export const isTavrenSpeechModel = (modelId: unknown) =>
  TAVREN_SPEECH_MODELS.includes(modelId as string);

/** Only a model of the voice's own family speaks with it. No model counts as the usual one. */
export function canSpeakWith(voiceId: string, modelId: string | undefined): boolean {
  const isOfElevenLabs = modelId?.startsWith("elevenlabs-") ?? false;
  return voiceId.startsWith("elevenlabs:") === isOfElevenLabs;
}
