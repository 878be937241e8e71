/** The parts into which a song can be separated, in the model's order. */
export const STEMS = ["drums", "bass", "other", "vocals", "guitar", "piano"] as const;
