import { ActionFailure } from '../failures.ts'

/**
 * Largest record of a model, effect preset or item scene. A few kilobytes can unpack to so much JSON that parsing it
 * takes all memory.
 */
export const maxRecordBytes = 16 * 1024 ** 2

/** Returns true for the files that list a model's parts, or the items that are pinned to the model. */
export function listsModelParts(file: string): boolean {
  return /(\.(vtube|model3)|(^|[\\/])items_pinned_to_model)\.json$/i.test(file)
}

/**
 * Throws if a model or an effect preset names a file on another computer, such as `\\server\share\icon.png`. Windows
 * would sign in there as soon as VTube Studio looks for the file.
 */
export function refuseRemoteReferences(file: string, content: string): void {
  if (!hasRemoteReference(content)) return
  throw new ActionFailure({
    zh: `素材引用了其他电脑上的文件，未导入: ${file.slice(0, 80)}`,
    en: `This asset refers to files on another computer, so it was not imported: ${file.slice(0, 80)}`,
    ja: `素材が他のパソコンにあるファイルを参照しているため、インポートされていません: ${file.slice(0, 80)}`,
  })
}

function hasRemoteReference(content: string): boolean {
  let isFound = false
  try {
    JSON.parse(content.replace(/^\uFEFF/, ''), (member, value) => {
      // Hotkeys can have any name
      isFound ||= member !== 'Name' && typeof value === 'string' && isRemote(value)
      return value
    })
  } catch (error) {
    // JSON that is nested too deeply to be searched counts as unsafe. VTube Studio may be able to read other JSON that
    // `JSON.parse` refuses, such as a file in UTF-16, whose letters have zeros between them
    return error instanceof RangeError || textsInDamagedJson(content.replaceAll('\0', '')).some(isRemote)
  }
  return isFound
}

/** Returns whatever follows a quotation mark, up to the next one. */
function textsInDamagedJson(content: string): readonly string[] {
  const unescaped = content
    .replace(/\\u([0-9a-f]{4})/gi, (_escape, code) => String.fromCharCode(Number.parseInt(code, 16)))
    .replace(/\\([\\/])/g, '$1')
  return unescaped.split(/["']/)
}

/** Also recognises `\??\UNC\server` and more than two separators, which Windows accepts as well. */
function isRemote(reference: string): boolean {
  const path = reference.trim().replaceAll('\\', '/')
  return /^(file:(\/\/+)?\/\/|\/\/+)[^/]+\/+[^/]/i.test(path) || path.startsWith('/??/')
}
