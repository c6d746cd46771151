import { readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import type { Journal } from './journal.ts'
import { parseUnityJson, shaped, unityJson } from './unity-json.ts'

export const PROGRAM_FILE = 'VTube Studio.exe'

/** Returns the folders of a VTube Studio installation. */
export function assetFolders(root: string) {
  const assets = path.join(root, 'VTube Studio_Data', 'StreamingAssets')
  return {
    models: path.join(assets, 'Live2DModels'),
    items: path.join(assets, 'Items'),
    itemScenes: path.join(assets, 'ItemScenes'),
    backgrounds: path.join(assets, 'Backgrounds'),
    effects: path.join(assets, 'Effects'),
    config: path.join(assets, 'Config'),
    logs: path.join(assets, 'Logs'),
    backup: path.join(assets, 'Backup'),
  }
}

/** Reads and writes the program's files like the real VTube Studio: without temporary files. */
export class VtsFolder {
  readonly root: string
  readonly folders: ReturnType<typeof assetFolders>
  readonly #journal: Journal

  constructor(root: string, journal: Journal) {
    this.root = root
    this.folders = assetFolders(root)
    this.#journal = journal
  }

  /** Reads a file in the template's shape. Null when it is missing or damaged. */
  read<Shape>(file: string, template: Shape): Shape | null {
    try {
      return shaped(parseUnityJson(readFileSync(file, 'utf8')), template)
    } catch {
      return null
    }
  }

  save(file: string, content: unknown): void {
    writeFileSync(file, unityJson(content))
    this.#journal.write({ kind: 'file', file: path.relative(this.root, file).replaceAll(path.sep, '/') })
  }
}
