/** The ways to draw the colours of a frame. */
export const SCOPE_KINDS = ["waveform", "parade", "vectorscope", "histogram"] as const;
