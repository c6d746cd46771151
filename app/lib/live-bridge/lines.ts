import type { Readable } from 'node:stream'

/**
 * Hands on each finished line of a UTF-8 stream. Only a line feed ends a line: `readline` would also cut at the
 * Unicode separators that may stand inside a JSON text.
 */
export function forEachLine(stream: Readable, receive: (line: string) => void): void {
  let begun: string[] = []
  stream.setEncoding('utf8')
  stream.on('data', (chunk: string) => {
    const [end = '', ...next] = chunk.split('\n')
    begun.push(end)
    for (const start of next) {
      receive(begun.join(''))
      begun = [start]
    }
  })
}
