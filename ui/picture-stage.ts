/*
 * Draws a picture with WebGL 2 in two passes: the first sends its colours through a lookup table
 * into a texture, the second runs an effect program onto the canvas. The order is show, grade,
 * paint, since show only makes room for the graded picture and grade fills it and leaves it bound.
 * Further paints can follow without a new grade, but a new picture needs one.
 */
import { type CubeLut, lutFromFunction } from "../src/studio/color/cube-lut.ts";
import { pictureEffectProgram } from "../src/studio/picture-effects/effect-program.ts";

export type Region = { x: number; y: number; w: number; h: number };
export type PaintedEffect = {
  id: string;
  strength: number;
  regions: readonly Region[];
  timeSec: number;
};

/**
 * Needs no vertex buffer: the vertex numbers 0 to 3 give the corners (0,0), (1,0), (0,1) and
 * (1,1). The flip in y puts uv (0,0) at the top left.
 */
const CORNERS = `#version 300 es
out vec2 uv;
void main() {
  uv = vec2(gl_VertexID & 1, gl_VertexID >> 1);
  gl_Position = vec4(uv.x * 2.0 - 1.0, 1.0 - uv.y * 2.0, 0.0, 1.0);
}`;

/**
 * Reads the picture upside down because uv starts at the top while a texture drawn into starts at
 * the bottom; the graded texture so keeps the row order of the picture. Colours are moved to the
 * centres of the table's outer cells: with 2 points, 0 reads at 0.25 and 1 at 0.75. Alpha passes
 * unchanged.
 */
const GRADE = `#version 300 es
precision highp float;
precision highp sampler3D;
uniform sampler2D src;
uniform sampler3D lut;
uniform float points;
in vec2 uv;
out vec4 outColor;
void main() {
  vec4 color = texture(src, vec2(uv.x, 1.0 - uv.y));
  outColor = vec4(texture(lut, (color.rgb * (points - 1.0) + 0.5) / points).rgb, color.a);
}`;

/**
 * Two points a side are enough, as linear filtering between them gives back each colour in
 * between.
 */
const UNTOUCHED = lutFromFunction(2, (color) => color);

/** Draws a picture with a look and, over it, an effect. */
export class PictureStage {
  readonly #gl: WebGL2RenderingContext;
  readonly #programs = new Map<string, WebGLProgram>();
  readonly #picture: WebGLTexture;
  readonly #lut: WebGLTexture;
  readonly #graded: WebGLTexture;
  readonly #frame: WebGLFramebuffer;

  constructor(canvas: HTMLCanvasElement) {
    const gl = canvas.getContext("webgl2", { premultipliedAlpha: false });
    if (!gl) throw new Error("this browser has no WebGL 2");
    this.#gl = gl;
    this.#picture = gl.createTexture();
    this.#lut = gl.createTexture();
    this.#graded = gl.createTexture();
    this.#frame = gl.createFramebuffer();
  }

  show(picture: ImageBitmap) {
    const gl = this.#gl;
    // Both passes take their viewport from the canvas, so its size has to match the graded texture
    // made below.
    gl.canvas.width = picture.width;
    gl.canvas.height = picture.height;
    gl.bindTexture(gl.TEXTURE_2D, this.#picture);
    // The default filter expects mipmaps, which this texture doesn't have; without this line it
    // would read as black.
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MIN_FILTER, gl.LINEAR);
    gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA, gl.RGBA, gl.UNSIGNED_BYTE, picture);
    gl.bindTexture(gl.TEXTURE_2D, this.#graded);
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MIN_FILTER, gl.LINEAR_MIPMAP_LINEAR);
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_WRAP_S, gl.CLAMP_TO_EDGE);
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_WRAP_T, gl.CLAMP_TO_EDGE);
    // Only reserves the first level; grade draws into it and makes the smaller ones from it.
    gl.texImage2D(
      gl.TEXTURE_2D,
      0,
      gl.RGBA,
      picture.width,
      picture.height,
      0,
      gl.RGBA,
      gl.UNSIGNED_BYTE,
      null,
    );
  }

  /** Effects read coarser levels of the graded picture too. */
  grade({ size, data }: CubeLut = UNTOUCHED) {
    const gl = this.#gl;
    const program = this.#use("grade", GRADE);
    gl.activeTexture(gl.TEXTURE1);
    gl.bindTexture(gl.TEXTURE_3D, this.#lut);
    gl.texParameteri(gl.TEXTURE_3D, gl.TEXTURE_MIN_FILTER, gl.LINEAR);
    for (const side of [gl.TEXTURE_WRAP_S, gl.TEXTURE_WRAP_T, gl.TEXTURE_WRAP_R]) {
      gl.texParameteri(gl.TEXTURE_3D, side, gl.CLAMP_TO_EDGE);
    }
    // Half floats can be filtered linearly in WebGL 2 without an extension, which full floats
    // can't.
    gl.texImage3D(gl.TEXTURE_3D, 0, gl.RGB16F, size, size, size, 0, gl.RGB, gl.FLOAT, data);
    // Only the table needs its unit set: a sampler starts at unit 0, where the picture is bound.
    gl.uniform1i(gl.getUniformLocation(program, "lut"), 1);
    gl.uniform1f(gl.getUniformLocation(program, "points"), size);

    gl.activeTexture(gl.TEXTURE0);
    gl.bindTexture(gl.TEXTURE_2D, this.#picture);
    gl.bindFramebuffer(gl.FRAMEBUFFER, this.#frame);
    gl.framebufferTexture2D(gl.FRAMEBUFFER, gl.COLOR_ATTACHMENT0, gl.TEXTURE_2D, this.#graded, 0);
    this.#fill();
    // Back to the canvas, so that paint draws there and may read the texture just drawn into.
    gl.bindFramebuffer(gl.FRAMEBUFFER, null);
    gl.bindTexture(gl.TEXTURE_2D, this.#graded);
    gl.generateMipmap(gl.TEXTURE_2D);
  }

  paint({ id, strength, regions, timeSec }: PaintedEffect) {
    const gl = this.#gl;
    const program = this.#use(id, pictureEffectProgram(id));
    // A uniform that a program doesn't use has no location, and WebGL ignores what is set on it,
    // so effects needn't use them all.
    const at = (name: string) => gl.getUniformLocation(program, name);
    gl.uniform2f(at("size"), gl.canvas.width, gl.canvas.height);
    gl.uniform1f(at("time"), timeSec);
    gl.uniform1f(at("strength"), strength);
    gl.uniform1i(at("regionCount"), regions.length);
    // WebGL reports an error for an empty array. A count of 0 is set either way, so regions from
    // an earlier paint don't count.
    if (regions.length)
      gl.uniform4fv(
        at("regions"),
        regions.flatMap(({ x, y, w, h }) => [x, y, w, h]),
      );
    this.#fill();
  }

  #fill() {
    const gl = this.#gl;
    gl.viewport(0, 0, gl.canvas.width, gl.canvas.height);
    gl.drawArrays(gl.TRIANGLE_STRIP, 0, 4);
  }

  /**
   * Programs are kept by name and not by source, so one name must stand for one source. "grade" is
   * taken by the first pass.
   */
  #use(name: string, source: string): WebGLProgram {
    const gl = this.#gl;
    const program = this.#programs.get(name) ?? this.#build(source);
    this.#programs.set(name, program);
    gl.useProgram(program);
    return program;
  }

  #build(source: string): WebGLProgram {
    const gl = this.#gl;
    const program = gl.createProgram();
    for (const [kind, text] of [
      [gl.VERTEX_SHADER, CORNERS],
      [gl.FRAGMENT_SHADER, source],
    ] as const) {
      const shader = gl.createShader(kind) as WebGLShader;
      gl.shaderSource(shader, text);
      gl.compileShader(shader);
      gl.attachShader(program, shader);
      // Any text in the log stops the build, a mere warning too.
      const said = gl.getShaderInfoLog(shader);
      if (said) throw new Error(said);
    }
    gl.linkProgram(program);
    return program;
  }
}
