import { sharedColours } from "./implied-matrix.ts";

/** Follows the size of every scale filter that makes a JPEG. */
export const JPEG_COLOURS = "out_color_matrix=bt601:out_range=pc";

/** Agents and models see no film larger, and of a large one each point takes its time. */
const LARGEST_PX = 1920;
/** The brightest light of an HDR film, where white paper is 1. */
const PEAK = 4.926;

const forEach = (value: string) => `lutrgb=r='${value}':g='${value}':b='${value}'`;

/** Pages show white paper at half their light, to have room for what is brighter. */
const DIMMED = `maxval*if(lt(ld(0),1),ld(0)/2,min(1,0.5+0.5*log(ld(0))/log(${PEAK})))`;
const AS_VALUES = forEach(
  "maxval*if(lt(val/maxval,0.0031),12.92*val/maxval,1.055*pow(val/maxval,1/2.4)-0.055)",
);

/**
 * By what an HDR film calls its values: the light that one stands for, into register 0, and how the film's
 * red, green and blue are mixed of a page's. What is bright in HLG has less colour than its three lights say.
 */
const HDR: Record<string, { light: string; mixed: string }> = {
  "arib-std-b67": {
    light: `st(0,${PEAK}*pow(if(lt(val/maxval,0.5),pow(val/maxval,2)/3,(exp((val/maxval-0.5599)/0.1788)+0.2847)/12),1.2))`,
    mixed:
      "rr=1.4928:rg=-0.4357:rb=-0.0569:gr=-0.0781:gg=1.0783:gb=-0.0002:br=0.0155:bg=-0.0072:bb=0.9916",
  },
  smpte2084: {
    light:
      "st(0,pow(val/maxval,1/78.84));st(0,49.26*pow(max(ld(0)-0.8359,0)/(18.8516-18.6875*ld(0)),1/0.1593))",
    mixed:
      "rr=1.6605:rg=-0.5876:rb=-0.0728:gr=-0.1246:gg=1.1329:gb=-0.0083:br=-0.0182:bg=-0.1006:bb=1.1187",
  },
};

/**
 * The filters by which ffmpeg gives a film's colours as pages show them. By itself it takes the values of
 * phones' HDR films for those of others: then they are pale.
 */
export async function pageColours(
  ffprobe: string,
  path: string,
  signal?: AbortSignal,
  { keepsSize = false } = {},
): Promise<string[]> {
  const { matrix, transfer = "" } = await sharedColours(ffprobe, path, signal);
  const hdr = HDR[transfer];
  if (!hdr) return matrix ? [`setparams=colorspace=${matrix}`] : [];
  const sides = `'min(iw,${LARGEST_PX})':'min(ih,${LARGEST_PX})'`;
  return [
    ...(keepsSize ? [] : [`scale=${sides}:force_original_aspect_ratio=decrease`]),
    "format=gbrap16le",
    forEach(`${hdr.light};${DIMMED}`),
    `colorchannelmixer=${hdr.mixed}`,
    AS_VALUES,
  ];
}
