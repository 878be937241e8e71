/** How each effect paints a pixel, in GLSL: `paintEffect` sets `outColor` for the pixel at `uv`. */
export const EFFECT_BODIES: Readonly<Record<string, string>> = {
  bw: `
void paintEffect() {
  vec4 color = pick(uv);
  float gray = clamp((luma(color.rgb) - 0.5) * 1.1 + 0.5, 0.0, 1.0);
  outColor = vec4(mix(color.rgb, vec3(gray), strength), color.a);
}`,

  vhs: `
void paintEffect() {
  float frame = floor(time * 30.0);
  float line = floor(uv.y * 480.0);
  float band = 1.0 - smoothstep(0.0, 0.07, abs(uv.y - fract(time * 0.08)));
  float edge = 1.0 - smoothstep(0.0, 0.035, uv.y) + smoothstep(0.965, 1.0, uv.y);
  float noisy = max(band, edge);
  float wobble = (noise(vec2(uv.y * 40.0, time * 4.0)) - 0.5) * 0.006;
  float tear = (hash(vec2(line, frame)) - 0.5) * 0.06 * noisy;
  vec2 at = uv + vec2((wobble + tear) * strength, 0.0);

  float width = 0.003 + 0.012 * strength;
  vec3 smear = vec3(0.0);
  for (int i = 0; i < 8; i++) smear += pick(at - vec2(float(i) * width / 2.0, 0.0)).rgb / 8.0;
  float brightness = 0.0;
  for (int i = -1; i <= 1; i++) {
    brightness += luma(pick(at + vec2(float(i) * 0.0015, 0.0)).rgb) / 3.0;
  }
  vec3 tape = brightness + (smear - luma(smear)) * 1.15 + vec3(0.025, -0.01, 0.03) * strength;
  tape = mix(vec3(luma(tape)), tape, 0.8) * vec3(1.05, 1.0, 0.93);
  tape = (tape - 0.5) * 0.9 + 0.52;
  tape *= 0.86 + 0.14 * cos(uv.y * min(240.0, size.y / 3.0) * 6.2831853);
  tape += (hash(uv * size + frame) - 0.5) * 0.12 * strength;
  tape += noisy * hash(vec2(floor(uv.x * size.x * 0.25), line + frame)) * 0.35 * strength;

  vec4 color = pick(at);
  outColor = vec4(mix(color.rgb, clamp(tape, 0.0, 1.0), strength), color.a);
}`,

  crt: `
void paintEffect() {
  vec2 q = uv - 0.5;
  vec2 p = 0.5 + q * (1.0 + 0.36 * strength * dot(q, q));
  vec2 soft = smoothstep(vec2(0.0), 2.0 / size, p) * smoothstep(vec2(0.0), 2.0 / size, 1.0 - p);
  vec4 middle = pick(p);
  vec2 split = vec2(0.0015 * strength, 0.0);
  vec3 color = vec3(pick(p + split).r, middle.g, pick(p - split).b);
  float lines = min(300.0, size.y / 3.0);
  color *= 1.0 - 0.3 * strength * (0.5 + 0.5 * cos(p.y * lines * 6.2831853));
  color *= 1.0 + 0.2 * strength;
  float corners = clamp(16.0 * p.x * p.y * (1.0 - p.x) * (1.0 - p.y), 0.0, 1.0);
  color *= mix(1.0, pow(corners, 0.3), strength);
  color *= 1.0 + 0.02 * strength * sin(time * 50.0);
  outColor = vec4(clamp(color, 0.0, 1.0) * soft.x * soft.y, middle.a);
}`,

  glitch: `
void paintEffect() {
  float slot = floor(time * 10.0);
  float burst = step(0.85 - 0.35 * strength, hash(vec2(slot, 7.13)));
  float row = floor(uv.y * mix(8.0, 32.0, hash(vec2(slot, 2.71))));
  float shift = (hash(vec2(row, slot + 3.1)) - 0.5) * 0.15 * strength * burst;
  shift *= step(0.6, hash(vec2(row, slot)));
  vec2 cell = floor(uv * vec2(24.0, 14.0));
  float block = burst * step(1.0 - 0.08 * strength, hash(cell + slot));
  vec2 jump = (vec2(hash(cell + 1.0), hash(cell + 2.0)) - 0.5) * 0.1 * strength;
  vec2 at = vec2(fract(uv.x + shift), uv.y) + jump * block;
  vec2 split = vec2((0.002 + 0.012 * burst) * strength, 0.0);
  vec4 middle = pick(at);
  vec3 color = vec3(pick(at + split).r, middle.g, pick(at - split).b);
  if (block * step(0.5, hash(cell + slot + 5.0)) > 0.0) color = 1.0 - color;
  outColor = vec4(color, middle.a);
}`,

  rgbsplit: `
void paintEffect() {
  vec2 split = (uv - 0.5) * 0.03 * strength + vec2(0.004 * strength, 0.0);
  vec4 middle = pick(uv);
  outColor = vec4(pick(uv + split).r, middle.g, pick(uv - split).b, middle.a);
}`,

  grain: `
void paintEffect() {
  vec4 color = pick(uv);
  vec2 cell = floor(uv * size / max(1.0, size.y / 720.0));
  float frame = floor(time * 24.0);
  vec2 offset = vec2(hash(vec2(frame, 1.0)), hash(vec2(frame, 2.0))) * 1000.0;
  float speck = hash(cell + offset) + hash(cell + offset + 37.0) - 1.0;
  float midTone = 1.0 - abs(2.0 * luma(color.rgb) - 1.0);
  float amount = 0.16 * strength * (0.35 + 0.65 * midTone);
  outColor = vec4(clamp(color.rgb + speck * amount, 0.0, 1.0), color.a);
}`,

  lightleak: `
vec3 light(vec3 color, float falloff, vec2 from) {
  return color * exp(-falloff * dot(from, from));
}

void paintEffect() {
  float aspect = size.x / size.y;
  vec2 q = vec2(uv.x * aspect, uv.y);
  vec2 a = vec2((0.05 + 0.25 * sin(0.21 * time)) * aspect, 0.25 + 0.2 * sin(0.13 * time + 1.0));
  vec2 b = vec2((0.95 - 0.2 * sin(0.17 * time + 2.0)) * aspect, 0.7 + 0.25 * sin(0.11 * time));
  vec2 c = vec2((0.5 + 0.45 * sin(0.07 * time + 4.0)) * aspect, 0.05 + 0.1 * sin(0.19 * time));
  vec3 lights = light(vec3(1.0, 0.42, 0.12), 5.0, q - a);
  lights += light(vec3(1.0, 0.72, 0.28), 4.0, q - b);
  lights += light(vec3(0.95, 0.25, 0.35), 9.0, q - c);
  vec4 color = pick(uv);
  outColor = vec4(screen(color.rgb, lights * strength * (0.8 + 0.2 * sin(0.7 * time))), color.a);
}`,

  glow: `
void paintEffect() {
  float radius = 0.05 * size.y;
  float level = log2(max(1.0, radius * 0.3));
  vec3 glowing = vec3(0.0);
  for (int i = 0; i < 32; i++) {
    vec3 near = textureLod(src, uv + tap(i, 32) * radius / size, level).rgb;
    glowing += near * smoothstep(0.3, 0.85, luma(near));
  }
  vec4 color = pick(uv);
  outColor = vec4(screen(color.rgb, glowing / 32.0 * 2.6 * strength), color.a);
}`,

  dreamy: `
void paintEffect() {
  float radius = 0.035 * size.y;
  float level = log2(max(1.0, radius * 0.3));
  vec3 soft = vec3(0.0);
  for (int i = 0; i < 32; i++) {
    soft += textureLod(src, uv + tap(i, 32) * radius / size, level).rgb / 32.0;
  }
  vec4 color = pick(uv);
  vec3 dream = mix(screen(color.rgb, soft * 0.8), soft, 0.45);
  dream = mix(vec3(luma(dream)), dream, 0.85) * vec3(1.04, 1.0, 1.06) + 0.03;
  outColor = vec4(mix(color.rgb, clamp(dream, 0.0, 1.0), strength), color.a);
}`,

  blur: `
void paintEffect() {
  float radius = 0.03 * size.y * strength;
  float level = log2(max(1.0, radius * 0.35));
  outColor = vec4(0.0);
  for (int i = 0; i < 48; i++) {
    outColor += textureLod(src, uv + tap(i, 48) * radius / size, level) / 48.0;
  }
}`,

  sharpen: `
void paintEffect() {
  vec2 one = max(1.0, size.y / 1080.0) / size;
  vec4 color = pick(uv);
  vec3 around = pick(uv - vec2(one.x, 0.0)).rgb + pick(uv + vec2(one.x, 0.0)).rgb;
  around += pick(uv - vec2(0.0, one.y)).rgb + pick(uv + vec2(0.0, one.y)).rgb;
  vec3 sharp = color.rgb + (color.rgb - around / 4.0) * 2.5 * strength;
  outColor = vec4(clamp(sharp, 0.0, 1.0), color.a);
}`,

  pixelate: `
void paintEffect() {
  float cell = min(size.x, size.y) / mix(90.0, 14.0, strength);
  vec2 centre = (floor(uv * size / cell) + 0.5) * cell / size;
  outColor = textureLod(src, centre, max(0.0, log2(cell) - 0.5));
}`,

  shake: `
void paintEffect() {
  vec2 drift = vec2(noise(vec2(1.1 * time, 1.0)), noise(vec2(1.3 * time, 7.0))) - 0.5;
  vec2 jitter = vec2(noise(vec2(7.0 * time, 3.0)), noise(vec2(6.3 * time, 9.0))) - 0.5;
  vec2 offset = (drift * 0.035 + jitter * 0.008) * strength;
  float angle = (noise(vec2(0.9 * time, 5.0)) - 0.5) * 0.035 * strength;
  float aspect = size.x / size.y;
  vec2 p = (uv - 0.5) * vec2(aspect, 1.0);
  p = mat2(cos(angle), sin(angle), -sin(angle), cos(angle)) * p / (1.0 + 0.08 * strength);
  outColor = pick(p / vec2(aspect, 1.0) + 0.5 + offset);
}`,

  letterbox: `
void paintEffect() {
  vec4 color = pick(uv);
  float open = mix(1.0, min(1.0, size.x / size.y / 2.39), strength);
  float bar = smoothstep(open / 2.0, open / 2.0 + 1.0 / size.y, abs(uv.y - 0.5));
  outColor = mix(color, vec4(0.0, 0.0, 0.0, 1.0), bar);
}`,

  vignette: `
void paintEffect() {
  vec4 color = pick(uv);
  float corner = length(2.0 * (uv - 0.5)) / sqrt(2.0);
  outColor = vec4(color.rgb * (1.0 - smoothstep(0.35, 1.0, corner) * 0.85 * strength), color.a);
}`,
};
