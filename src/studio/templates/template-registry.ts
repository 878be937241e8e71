type TemplateSlot = {
  type: "text" | "text[]" | "enum" | "json" | "words" | "image";
  /** A message's key, or the label itself. */
  label: string;
  required?: boolean;
  /** What an "enum" may be. */
  options?: readonly string[];
};

/** What was filled in, not yet looked at. */
export type Slots = Readonly<Record<string, unknown>>;

/** Markup for the graphic's element, and the statements of its timeline `tl`, in its own seconds. */
export type RenderedGraphic = { innerHtml: string; timelineBody: string };

export type GraphicsTemplate = {
  id: string;
  /** The key of its display name. */
  name: string;
  kind: string;
  /** The track that a new graphic goes to. */
  defaultTrackIndex: number;
  slots: Readonly<Record<string, TemplateSlot>>;
  render(slots: Slots, id: string, startSec?: number, durationSec?: number): RenderedGraphic;
};

export const REGISTRY = new Map<string, GraphicsTemplate>();

export function registerTemplate(template: GraphicsTemplate) {
  REGISTRY.set(template.id, template);
}
