/** Reads an answer whole, unless it holds more than so many bytes. Then it fails with the message. */
export async function readBounded(
  answer: Response,
  maxBytes: number,
  tooLarge: string,
): Promise<Buffer> {
  const { body, headers } = answer;
  if (Number(headers.get("content-length")) > maxBytes) {
    await body?.cancel().catch(() => {});
    throw new Error(tooLarge);
  }
  const pieces: Uint8Array[] = [];
  let bytes = 0;
  for await (const piece of piecesOf(answer)) {
    bytes += piece.length;
    if (bytes > maxBytes) throw new Error(tooLarge); // leaving the loop cancels the rest
    pieces.push(piece);
  }
  return Buffer.concat(pieces);
}

/** What an answer holds, as it comes. Of one that breaks off, Node only says "terminated". */
export async function* piecesOf({ body }: Response): AsyncGenerator<Uint8Array> {
  try {
    yield* body ?? [];
  } catch (error) {
    const isCutOff = error instanceof TypeError && error.message === "terminated";
    throw isCutOff ? new Error("the connection was closed before all had come") : error;
  }
}
