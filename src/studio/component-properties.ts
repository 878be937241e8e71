/** What an editable property of a graphic can hold. */
export const COMPONENT_PROPERTY_MAX_TEXT = 4000;
export const COMPONENT_PROPERTY_MAX_ROWS = 32;
export const COMPONENT_PROPERTY_MAX_FIELDS = 16;

/** The fields of a row, where a property is a list. */
export const COMPONENT_ROW_FIELDS = [
  "text",
  "note",
  "label",
  "value",
  "trend",
  "emphasis",
] as const;
