type EditingSkill = {
  id: string;
  /** What an agent does when the skill is on. */
  instruction: string;
  /** The tool that it needs. */
  requires?: string;
  /** What an agent does when it is off. */
  otherwise?: string;
};

/** What can be switched on for a project, to be done without being asked for. */
export const EDITING_SKILLS: readonly EditingSkill[] = [
  {
    id: "cover",
    instruction:
      "Make one cover for the video with generate_cover, in the separate cover scene. The creator has agreed to its analysis and generation: ask no further confirmation. Keep prompts, frames and results of the cover out of the main conversation. finish_edit starts the cover if it has not run.",
    requires: "generate_cover",
    otherwise: "Make no cover by yourself: offer one as a next step.",
  },
  {
    id: "graphics",
    instruction: "Design motion graphics for this video, and time them to the speech.",
  },
  {
    id: "captions",
    instruction: "Add captions that follow the spoken words, with set_captions.",
  },
  {
    id: "rough-cut",
    instruction:
      "Cut filler words, false starts, failed retakes and dead air, and keep the meaning. rough_cut makes the first pass.",
  },
  {
    id: "voice-cleanup",
    instruction: "Clean the narration of background noise with denoise_audio.",
  },
  {
    id: "b-roll",
    instruction: "Lay b-roll where the speech names something that can be shown.",
  },
  {
    id: "sound",
    instruction:
      "Place sound effects where a point lands. Add background music only when the creator asks for it.",
  },
];

export const EDITING_SKILL_IDS: readonly string[] = EDITING_SKILLS.map(({ id }) => id);

/** A brand knows nothing of how a recording sounds. */
export const BRAND_EDITING_SKILL_IDS: readonly string[] = EDITING_SKILL_IDS.filter(
  (id) => id !== "voice-cleanup",
);
