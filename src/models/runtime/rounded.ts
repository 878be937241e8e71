/** Halves go up. */
export const roundedTo = (decimals: number) => (value: number) =>
  Math.round(value * 10 ** decimals) / 10 ** decimals;
/**
 * 0.0625 becomes 0.063, and -0.0625 becomes -0.062.
 */
export const thousandths = roundedTo(3);
/**
 * 0.03125 becomes 0.0313.
 */
export const tenThousandths = roundedTo(4);
