/** Where on the canvas a graphic or a text can stand, row by row from the top. */
export const PLACE_ANCHORS = [
  "top-left",
  "top",
  "top-right",
  "left",
  "center",
  "right",
  "bottom-left",
  "bottom",
  "bottom-right",
] as const;
