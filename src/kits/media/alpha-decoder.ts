import { probeStream } from "../../models/runtime/films/probe-stream.ts";
import { hasAlphaTag } from "../../storage/media/media-facts.ts";

type Stream = { codec_name?: string; tags?: Record<string, unknown> };

const DECODERS: Record<string, string> = { vp8: "libvpx", vp9: "libvpx-vp9" };

/**
 * Has ffmpeg see what is transparent in a film that was cut out: its usual decoder shows all that is cut
 * away. Empty for other films.
 */
export async function alphaDecoder(
  ffprobe: string,
  path: string,
  signal?: AbortSignal,
): Promise<string[]> {
  const found = await probeStream<Stream>(ffprobe, path, "v:0", signal);
  const { codec_name: codec = "", tags = {} } = found?.stream ?? {};
  const name = DECODERS[codec];
  return name && hasAlphaTag({ tags }) ? ["-c:v", name] : [];
}
