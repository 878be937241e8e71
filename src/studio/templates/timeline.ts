/** The statements of a graphic's timeline, which the page that shows it runs with its `tl`. */
export type Values = Readonly<Record<string, number | string | boolean>>;

const text = (value: unknown) => JSON.stringify(value);

/** From these values to how the element is styled. */
export const from = (target: string, values: Values, at: number) =>
  `tl.from(${text(target)},${text(values)},${at});`;

export const fromTo = (target: string, start: Values, end: Values, at: number) =>
  `tl.fromTo(${text(target)},${text(start)},${text(end)},${at});`;

export const to = (target: string, values: Values, at: number) =>
  `tl.to(${text(target)},${text(values)},${at});`;

export const set = (target: string, values: Values, at: number) =>
  `tl.set(${text(target)},${text(values)},${at});`;

/** As soon as the statement runs, and at no place of the timeline. */
export const setNow = (target: string, values: Values) =>
  `gsap.set(${text(target)},${text(values)});`;
