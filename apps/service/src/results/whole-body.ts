/** The body of an answer, unless it is longer than `most` bytes: some servers never stop sending. */
export async function wholeBody(response: Response, most: number): Promise<Buffer | undefined> {
  const pieces: Uint8Array[] = [];
  let length = 0;
  for await (const piece of response.body ?? []) {
    pieces.push(piece);
    length += piece.length;
    // Leaving the loop ends the transfer.
    if (length > most) return undefined;
  }
  return Buffer.concat(pieces);
}
