/** Between a camera's code value, 0 to 1, and scene-linear light, in which mid grey is 0.18. */
export type LogCurve = { decode: (code: number) => number; encode: (linear: number) => number };

/**
 * R0 is the light at which the encoded value reaches 0, and Rt is where the square section hands
 * over to the logarithm.
 */
const APPLE = {
  R0: -0.05641088,
  Rt: 0.01,
  c: 47.28711236,
  beta: 0.00964052,
  gamma: 0.08550479,
  delta: 0.69336945,
};

function appleLogDecode(v: number): number {
  // The switch point is Rt passed through the square section, about 0.2086, so decoding changes
  // branch where encoding does.
  if (v >= APPLE.c * (APPLE.Rt - APPLE.R0) ** 2) {
    return 2 ** ((v - APPLE.delta) / APPLE.gamma) - APPLE.beta;
  }
  return v < 0 ? APPLE.R0 : Math.sqrt(v / APPLE.c) + APPLE.R0;
}

function appleLogEncode(x: number): number {
  if (x >= APPLE.Rt) return APPLE.gamma * Math.log2(x + APPLE.beta) + APPLE.delta;
  // Light below R0 is all written as 0 and comes back as R0, so the round trip holds only from R0
  // upwards.
  return x < APPLE.R0 ? 0 : APPLE.c * (x - APPLE.R0) ** 2;
}

export const APPLE_LOG: LogCurve = { decode: appleLogDecode, encode: appleLogEncode };

// Some makers give their curves for 10-bit code values.
const TEN_BIT_MAX = 1023;
const SLOG3_CUT = 171.2102946929;

/**
 * Code 420 makes the exponent 0, giving 0.19 - 0.01 = 0.18, and code 95 gives 0.
 */
function slog3Decode(v: number): number {
  const code = v * TEN_BIT_MAX;
  return code >= SLOG3_CUT
    ? 10 ** ((code - 420) / 261.5) * 0.19 - 0.01
    : ((code - 95) * 0.01125) / (SLOG3_CUT - 95);
}

function slog3Encode(x: number): number {
  return x >= 0.01125
    ? (420 + Math.log10((x + 0.01) / 0.19) * 261.5) / TEN_BIT_MAX
    : ((x * (SLOG3_CUT - 95)) / 0.01125 + 95) / TEN_BIT_MAX;
}

export const S_LOG3: LogCurve = { decode: slog3Decode, encode: slog3Encode };

/**
 * The two cuts belong together: 5.6 * 0.01 + 0.125 = 0.181. Changing one without the other would
 * break the round trip.
 */
export const V_LOG: LogCurve = {
  decode: (v) => (v < 0.181 ? (v - 0.125) / 5.6 : 10 ** ((v - 0.598206) / 0.241514) - 0.00873),
  encode: (x) => (x < 0.01 ? 5.6 * x + 0.125 : 0.241514 * Math.log10(x + 0.00873) + 0.598206),
};

export const N_LOG: LogCurve = {
  decode(v) {
    const code = v * TEN_BIT_MAX;
    return code < 452 ? (code / 650) ** 3 - 0.0075 : Math.exp((code - 619) / 150);
  },
  // Both branches give 10-bit codes, so the division applies to whichever was chosen.
  encode: (x) => (x < 0.328 ? 650 * Math.cbrt(x + 0.0075) : 150 * Math.log(x) + 619) / TEN_BIT_MAX,
};

const CLOG3_SCALE = 0.9;
const CLOG3_SLOPE = 14.98325;
const CLOG3_GAMMA = 0.36726845;

function clog3Decode(v: number): number {
  let y = (v - 0.12512219) / 1.9754798;
  // The lower branch mirrors the upper one for negative light. The cuts in code values are what
  // the straight section gives for -0.014 and 0.014, the limits used by clog3Encode.
  if (v < 0.097465473) y = -(10 ** ((0.12783901 - v) / CLOG3_GAMMA) - 1) / CLOG3_SLOPE;
  else if (v > 0.15277891) y = (10 ** ((v - 0.12240537) / CLOG3_GAMMA) - 1) / CLOG3_SLOPE;
  return y * CLOG3_SCALE;
}

function clog3Encode(x: number): number {
  // Undoes the scaling that clog3Decode applies last, so the limits below compare y, not x.
  const y = x / CLOG3_SCALE;
  if (y < -0.014) return -CLOG3_GAMMA * Math.log10(-y * CLOG3_SLOPE + 1) + 0.12783901;
  if (y <= 0.014) return 1.9754798 * y + 0.12512219;
  return CLOG3_GAMMA * Math.log10(y * CLOG3_SLOPE + 1) + 0.12240537;
}

export const C_LOG3: LogCurve = { decode: clog3Decode, encode: clog3Encode };

export const F_LOG: LogCurve = {
  decode: (v) =>
    v >= 0.100537775223865
      ? (10 ** ((v - 0.790453) / 0.344676) - 0.009468) / 0.555556
      : (v - 0.092864) / 8.735631,
  encode: (x) =>
    x >= 0.00089
      ? 0.344676 * Math.log10(0.555556 * x + 0.009468) + 0.790453
      : 8.735631 * x + 0.092864,
};

/**
 * Light of 0.18 is written as about 0.3988, on the logarithmic branch.
 */
export const D_LOG: LogCurve = {
  decode: (v) =>
    v <= 0.14 ? (v - 0.0929) / 6.025 : (10 ** (3.89616 * v - 2.27752) - 0.0108) / 0.9892,
  encode: (x) =>
    x <= 0.0078 ? 6.025 * x + 0.0929 : Math.log10(x * 0.9892 + 0.0108) * 0.256663 + 0.584555,
};
