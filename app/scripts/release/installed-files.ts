import { readFile, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { entriesBelow } from '../../../platform/file-lookup.ts'
import { scriptFolder } from './installer-template.ts'
import type { Product } from './products.ts'
import { pathsIn } from './workshop.ts'

/**
 * Writes the lists of the program's files, so that installers and uninstallers don't touch the user's own files beside
 * them.
 */
export async function writeFileLists({ productName }: Product, root: string): Promise<void> {
  const { application, fileList, earlierFileList } = pathsIn(root)
  const uninstaller = `Uninstall ${productName}.exe`
  await writeFile(fileList, '') // Creates the file, so that it is on the list, too
  const entries = (await entriesBelow(application)).filter(entry => !entry.isDirectory())
  const files = entries.map(entry => path.relative(application, path.join(entry.parentPath, entry.name)))
  await writeFile(fileList, listOf([...files, uninstaller]))
  const earlier = await readFile(path.join(scriptFolder, 'earlier-files.txt'), 'utf8')
  await writeFile(earlierFileList, listOf([`${productName}.exe`, ...earlier.trim().split('\n'), uninstaller]))
}

/** Lists the files, then their folders with the innermost first, in the format that `installed-files.nsh` reads. */
function listOf(files: readonly string[]): Buffer {
  const folders = [...new Set(files.flatMap(foldersAbove))].toSorted().reverse()
  const heading = 'The installer has put these files here. Updating and uninstalling touch no others.'
  const text = [heading, ...files, ...folders.map(folder => `${folder}/`), ''].join('\r\n')
  return Buffer.from(`\ufeff${text.replaceAll('/', '\\')}`, 'utf16le')
}

function foldersAbove(file: string): string[] {
  const folder = path.dirname(file)
  return folder === '.' ? [] : [folder, ...foldersAbove(folder)]
}
