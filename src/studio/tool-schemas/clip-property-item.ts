/*
 * Describes one patch of a clip: its id and the properties to change. The field schemas form a map
 * of their own, which is then spread into the item after the id, so another module can also use
 * the fields without the id. The schema is the same for all kinds of clips, so a graphic's texts
 * and a video's cutout both pass it; the descriptions say which clips a field is meant for.
 */
import { arr, bool, int, num, obj, type Schema, str } from "./builders.ts";
import { BOX, FADES, PROPERTY_VALUE, SOURCE_RANGE } from "./fragments.ts";

/**
 * Inclusive bounds for values given as a share of the whole. 0 has to stay allowed, since it turns
 * a portrait effect off and makes a clip fully transparent.
 */
const SHARE = { min: 0, max: 1 };

/** Each of the clip properties, in their order. */
export const CLIP_PROPERTY_FIELD_SCHEMAS: Readonly<Record<string, Schema>> = {
  source: SOURCE_RANGE,
  durationFrames: int("New duration in frames.", 1),
  speed: num(undefined, { min: 0.25, max: 4 }),
  ripple: bool(
    "Whether a speed change on the story spine shifts later material (default true). false keeps the clip's slot, which then plays less of its source when slower and more when faster.",
  ),
  volumeDb: num(undefined, { min: -60, max: 20 }),
  mute: bool(),
  fades: FADES,
  filter: obj({ brightness: num(), contrast: num(), saturate: num() }),
  opacity: num(undefined, SHARE),
  cutout: bool(
    "true keeps only the people of a video clip (objects chosen with select_objects stay too); false shows the whole picture again and drops the chosen objects. On a story-spine clip, true makes a cut-out copy of it on a lane over the talk, an ordinary clip from then on: whatever lies on the lanes between the talk and that copy shows behind the people.",
  ),
  portrait: obj(
    {
      blur: num(
        "Background blur by depth behind the people: 0.3 soft, 0.6 portrait mode, 1 strong; 0 turns it off.",
        SHARE,
      ),
      smooth: num(
        "Skin smoothing of faces, neck and hands that keeps pores and shading: 0.3 to 0.5 natural, 1 pronounced; 0 turns it off.",
        SHARE,
      ),
      blemish: num(
        "Lightening of small dark spots on the skin, which also lightens stubble; 0 turns it off.",
        SHARE,
      ),
    },
    [],
    "Portrait effects of video clips with people, on the story spine too, rendered by the desktop application. A field left out keeps its value.",
  ),
  enabled: bool(),
  box: BOX,
  props: arr(
    obj(
      {
        key: str("Property key, as listed under component.props in get_state."),
        value: PROPERTY_VALUE,
      },
      ["key", "value"],
    ),
    {
      minItems: 1,
      maxItems: 8,
      description: "Graphic clips only: sets declared editable properties, with no regeneration.",
    },
  ),
  motion: obj({
    speed: num(
      "Speed of a graphic clip's own animation: 1 = as generated; speed 1 and delaySec 0 restore it.",
      { min: 0.25, max: 4 },
    ),
    delaySec: num("Seconds before a graphic clip's own animation starts.", { min: 0, max: 30 }),
    off: bool(
      "true shows the graphic settled for its whole length, with no entrance or exit; false animates it again.",
    ),
  }),
  texts: arr(
    obj(
      {
        key: str(
          "Text key, as listed with the current wording under component.texts in get_state.",
        ),
        value: str("The new wording, as plain text."),
      },
      ["key", "value"],
    ),
    {
      minItems: 1,
      maxItems: 24,
      description: "Graphic clips only: replaces on-screen wording, with no regeneration.",
    },
  ),
};

/**
 * Just the id is required: { clipId: "a", opacity: 0.5 } is a full patch, while { opacity: 0.5 }
 * is refused. The id is written before the spread so that agents see it first.
 */
export const CLIP_PROPERTY_ITEM = obj({ clipId: str(), ...CLIP_PROPERTY_FIELD_SCHEMAS }, [
  "clipId",
]);
