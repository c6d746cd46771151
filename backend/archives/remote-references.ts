import { ActionFailure } from '../failures.ts'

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
    JSON.parse(content.replace(/^\uFEFF/, ''), (_member, value) => {
      isFound ||= typeof value === 'string' && isRemote(value)
      return value
    })
  } catch (error) {
    // JSON that is nested too deeply to be searched counts as unsafe
    return error instanceof RangeError
  }
  return isFound
}

function isRemote(reference: string): boolean {
  return /^(file:(\/\/)?)?\/\/[^/]+\/+[^/]/i.test(reference.trim().replaceAll('\\', '/'))
}
