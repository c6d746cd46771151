import { readIfThere } from '../platform/file-lookup.ts'

/** Returns the content of another program's JSON file. Null when the file is missing, damaged or can't be read. */
export function readJsonFile(file: string): Promise<unknown> {
  return readJsonIfThere(file).catch(() => null)
}

/** Returns the content of a JSON file. Null when the file is missing or damaged. Throws when it can't be read. */
export async function readJsonIfThere(file: string): Promise<unknown> {
  const text = await readIfThere(file)
  try {
    return parseForeignJson(text ?? '')
  } catch {
    return null
  }
}

/** Parses JSON that a Windows editor may have saved with a byte order mark, which `JSON.parse` refuses. */
export function parseForeignJson(text: string): unknown {
  return JSON.parse(text.replace(/^\uFEFF/, ''))
}
