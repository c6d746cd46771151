/** The text of an answer that nobody would make long. Rejects as soon as it is: a stranger's server may never end it. */
export async function shortAnswer({ body }: Response, mostBytes: number): Promise<string> {
  const pieces: Uint8Array[] = []
  let size = 0
  for await (const piece of body ?? []) {
    size += piece.length
    if (size > mostBytes) throw new Error('answer-too-long')
    pieces.push(piece)
  }
  return new TextDecoder().decode(Buffer.concat(pieces))
}
