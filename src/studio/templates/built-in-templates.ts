/*
 * Lists the seven built-in graphics templates and puts them into the registry on demand. Each
 * entry joins a description of its slots with a render function that turns the slots' values into
 * HTML and the body of a timeline. Importing the module registers none of them: code that needs
 * them in the registry has to call ensureTemplatesRegistered first.
 */
import { renderCaption } from "../captions/caption.ts";
import {
  DISPLAY_TEXT_ANIMATION_IDS,
  DISPLAY_TEXT_PRESET_IDS,
} from "../display-text/display-text-presets.ts";
import { renderList } from "./list.ts";
import { renderMedia } from "./media.ts";
import { renderStat } from "./stat.ts";
import { type GraphicsTemplate, registerTemplate } from "./template-registry.ts";
import { str } from "./text-conversions.ts";
import { renderTitle } from "./title.ts";
import { renderTransition } from "./transition.ts";

/**
 * The templates are registered in this order. Captions have track 1 as their default, transitions
 * track 3 and the others track 2. A slot's type doesn't convert its value: a renderer does that
 * itself, as the list does with str and strArr.
 */
const BUILT_IN: readonly GraphicsTemplate[] = [
  {
    id: "custom",
    name: "engine.customHtml",
    kind: "custom",
    defaultTrackIndex: 2,
    slots: {
      innerHtml: { type: "text", label: "HTML" },
      timelineBody: { type: "text", label: "engine.gsapTimelineBody" },
    },
    // Both slots hold code, so they are passed on without the escaping that the list gives its
    // texts. The empty div is the fallback handed to str.
    render: ({ innerHtml, timelineBody }) => ({
      innerHtml: str(innerHtml, "<div></div>"),
      timelineBody: str(timelineBody),
    }),
  },
  {
    id: "title",
    name: "common.titleCard",
    kind: "title",
    defaultTrackIndex: 2,
    slots: {
      text: { type: "text", label: "common.title", required: true },
      sub: { type: "text", label: "engine.subtitle" },
      preset: { type: "enum", label: "engine.displayTextPreset", options: DISPLAY_TEXT_PRESET_IDS },
      animation: { type: "enum", label: "engine.animation", options: DISPLAY_TEXT_ANIMATION_IDS },
      color: { type: "text", label: "engine.textColor" },
      accentColor: { type: "text", label: "engine.accentColor" },
      fontSize: { type: "json", label: "engine.fontSize" },
      fontWeight: { type: "json", label: "engine.fontWeight" },
      align: { type: "enum", label: "engine.alignment", options: ["left", "center", "right"] },
    },
    render: renderTitle,
  },
  {
    id: "stat",
    name: "common.bigNumber",
    kind: "stat",
    defaultTrackIndex: 2,
    slots: {
      value: { type: "text", label: "common.number", required: true },
      label: { type: "text", label: "engine.label" },
    },
    render: renderStat,
  },
  {
    id: "list",
    name: "common.bulletList",
    kind: "list",
    defaultTrackIndex: 2,
    slots: {
      title: { type: "text", label: "engine.heading" },
      items: { type: "text[]", label: "engine.bulletPoints", required: true },
    },
    render: renderList,
  },
  {
    id: "transition",
    name: "tools.add_transition.label",
    kind: "transition",
    defaultTrackIndex: 3,
    slots: {
      effect: { type: "enum", label: "engine.effect", options: ["wipe", "flash", "fade", "slide"] },
    },
    render: renderTransition,
  },
  {
    id: "caption",
    name: "engine.animatedCaptions",
    kind: "caption",
    defaultTrackIndex: 1,
    slots: {
      words: { type: "words", label: "engine.wordTimings", required: true },
      effect: { type: "enum", label: "engine.effect", options: ["kinetic-slam"] },
      sub: { type: "text", label: "engine.translationLine" },
    },
    render: renderCaption,
  },
  {
    id: "media",
    name: "common.media",
    kind: "media",
    defaultTrackIndex: 2,
    slots: {
      media: { type: "image", label: "engine.imageVideo" },
    },
    render: renderMedia,
  },
];

/**
 * Shared by all callers for as long as the module stays loaded.
 */
let builtInTemplatesRegistered = false;

export function ensureTemplatesRegistered() {
  if (builtInTemplatesRegistered) return;
  // Set before the loop, so a call that arrives while the templates are being registered returns
  // at once. Should registerTemplate throw, the flag stays set and later calls don't go on with
  // the rest.
  builtInTemplatesRegistered = true;
  // forEach also passes the index and the whole list, which matters if registerTemplate ever takes
  // a second parameter.
  BUILT_IN.forEach(registerTemplate);
}
