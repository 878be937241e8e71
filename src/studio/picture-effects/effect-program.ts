/*
 * Builds the fragment shader of an effect from three pieces of GLSL: shared inputs and helpers,
 * the effect's own paintEffect, and a main that calls it and then limits the result to the
 * regions. The pieces must stay in this order, because GLSL wants a function declared before its
 * first call: the bodies use helpers such as pick, and main uses paintEffect.
 */
import { EFFECT_BODIES } from "./effect-bodies.ts";

/**
 * The version directive has to open the shader's source, so nothing may come before it, not even a
 * line break.
 */
const HEAD = `#version 300 es
precision highp float;

uniform sampler2D src; // with its mipmaps
uniform vec2 size; // of the picture, in pixels
uniform float time; // seconds
uniform float strength;
uniform vec4 regions[4]; // x, y, width, height
uniform int regionCount;
in vec2 uv;
out vec4 outColor;

vec4 pick(vec2 p) {
  return textureLod(src, p, 0.0);
}

float luma(vec3 c) {
  return dot(c, vec3(0.2126, 0.7152, 0.0722));
}

float hash(vec2 p) {
  vec3 q = fract(p.xyx * 0.1031);
  q += dot(q, q.yzx + 33.33);
  return fract((q.x + q.y) * q.z);
}

float noise(vec2 p) {
  vec2 i = floor(p);
  vec2 f = p - i;
  vec2 u = f * f * (3.0 - 2.0 * f);
  float top = mix(hash(i), hash(i + vec2(1.0, 0.0)), u.x);
  float bottom = mix(hash(i + vec2(0.0, 1.0)), hash(i + vec2(1.0, 1.0)), u.x);
  return mix(top, bottom, u.y);
}

// The i-th of n points that fill a disc of radius 1 in a spiral.
vec2 tap(int i, int n) {
  float angle = float(i) * 2.39996323;
  return sqrt((float(i) + 0.5) / float(n)) * vec2(cos(angle), sin(angle));
}

vec3 screen(vec3 a, vec3 b) {
  return 1.0 - (1.0 - a) * (1.0 - clamp(b, 0.0, 1.0));
}
`;

/**
 * On a picture of 1920 by 1080 the feather is 16.2 pixels wide, half on either side of a region's
 * edge, where the mask is 0.5. Where regions overlap the larger mask counts, not the sum.
 */
const REGIONS = `
const float FAR = 1000000.0;

// How far the pixel lies within a region. Where a region ends with the picture it has no soft edge.
float inside(vec4 region) {
  vec2 from = region.xy;
  vec2 to = region.xy + region.zw;
  vec2 low = uv * size - mix(from * size, vec2(-FAR), lessThanEqual(from, vec2(0.0)));
  vec2 high = mix(to * size, vec2(FAR), greaterThanEqual(to, vec2(0.999999))) - uv * size;
  return min(min(low.x, low.y), min(high.x, high.y));
}

void main() {
  paintEffect();
  if (regionCount < 1) return;
  float feather = max(1.0, 0.015 * min(size.x, size.y));
  float mask = 0.0;
  for (int i = 0; i < min(regionCount, 4); i++) {
    mask = max(mask, smoothstep(-feather / 2.0, feather / 2.0, inside(regions[i])));
  }
  outColor = mix(pick(uv), outColor, mask);
}
`;

/** The fragment program of an effect, in GLSL for WebGL 2; it runs over the clip's own picture. */
export function pictureEffectProgram(id: string): string {
  // A plain lookup would also find inherited members, so an id such as "constructor" would put a
  // function's text into the shader.
  if (!Object.hasOwn(EFFECT_BODIES, id)) throw new Error(`there is no picture effect "${id}"`);
  return `${HEAD}${EFFECT_BODIES[id]}\n${REGIONS}`;
}
