import { readIfThere } from '../platform/files.ts'

/** The content of a JSON file that somebody else writes; null when it is missing or cannot be read. */
export async function readJsonFile(file: string): Promise<unknown> {
  try {
    return parseForeignJson((await readIfThere(file)) ?? '')
  } catch {
    return null
  }
}

/** Text editors of Windows put a mark before the text, which `JSON.parse` refuses. */
export function parseForeignJson(text: string): unknown {
  return JSON.parse(text.replace(/^\uFEFF/, ''))
}
