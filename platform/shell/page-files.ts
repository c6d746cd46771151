/*
 * Builds the answers to the page's requests, from files on disk or from texts in memory. A
 * requested path is first decoded and checked against the page folder, then read. Bad paths,
 * unreadable files and oversized content become answers with an error status instead of
 * exceptions.
 */
import { readFile, stat } from 'node:fs/promises'
import path from 'node:path'
import { isInside } from '../files.ts'

export interface Answer {
  readonly status: number
  readonly contentType: string
  readonly body: Buffer
}

/** Largest answer to the page, in bytes. A much longer one would end the connection to the browser. */
const maxAnswerBytes = 64 * 1024 * 1024

/** Reads a file of the page folder. Refuses paths that lead out of it. */
export async function answerPath(folder: string, pathname: string): Promise<Answer> {
  const file = fileFor(folder, pathname)
  return file ? answerFile(file) : refusal(403, 'Outside the page folder')
}

/**
 * Does not check where the file is; `answerPath` does that for paths from the page.
 */
export async function answerFile(file: string): Promise<Answer> {
  try {
    const { size } = await stat(file)
    // The size is checked before reading, so a huge file never fills the memory. `await` keeps a
    // failed read inside the `try`: a folder passes `stat`, but then ends as 404.
    return size > maxAnswerBytes ? tooLong : { status: 200, contentType: contentType(file), body: await readFile(file) }
  } catch {
    return refusal(404, 'Not found')
  }
}

export function textAnswer(text: string | Buffer): Answer {
  // Measure the encoded bytes, since a text can have more bytes than characters.
  const body = Buffer.from(text)
  return body.length > maxAnswerBytes ? tooLong : { status: 200, contentType: 'text/plain; charset=utf-8', body }
}

export function refusal(status: number, reason: string): Answer {
  return { status, contentType: 'text/plain; charset=utf-8', body: Buffer.from(reason) }
}

const tooLong = refusal(413, 'The answer is too long')

function fileFor(folder: string, pathname: string): string | null {
  try {
    // Decode before the check, so that `..%2Fa.txt` is judged as `../a.txt`. Malformed escapes
    // such as `%zz` throw here and end as 403.
    const name = decodeURIComponent(pathname)
    const file = path.join(folder, name)
    return !name.includes('\0') && isInside(folder, file) ? file : null
  } catch {
    return null
  }
}

function contentType(file: string): string {
  // `App.JS` is looked up as `js`; a name without an extension gets the general binary type.
  return contentTypes[path.extname(file).slice(1).toLowerCase()] ?? 'application/octet-stream'
}

const contentTypes: Readonly<Record<string, string>> = {
  html: 'text/html; charset=utf-8',
  js: 'text/javascript; charset=utf-8',
  css: 'text/css; charset=utf-8',
  json: 'application/json; charset=utf-8',
  map: 'application/json; charset=utf-8',
  txt: 'text/plain; charset=utf-8',
  wasm: 'application/wasm',
  svg: 'image/svg+xml',
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  webp: 'image/webp',
  gif: 'image/gif',
  ico: 'image/x-icon',
  woff2: 'font/woff2',
  woff: 'font/woff',
  ttf: 'font/ttf',
  mp3: 'audio/mpeg',
  ogg: 'audio/ogg',
  wav: 'audio/wav',
  mp4: 'video/mp4',
  webm: 'video/webm',
}
