import { readdirSync, statSync } from 'node:fs'
import path from 'node:path'
import { isMissing, isRefusal, untilAllowedSync } from '../../platform/file-lookup.ts'
import { stampOf } from '../models/encrypted-models.ts'

/** Size and time of each file, by its path inside the model's folder, with `/` between the parts. */
export type Stamps = Readonly<Record<string, string>>

/** Lists the files of a model. `refused` names files and folders below it that can't be read now. */
export function readStamps(folder: string): { readonly stamps: Stamps; readonly refused: readonly string[] } {
  const stamps: Record<string, string> = {}
  const refused: string[] = []
  const readFolder = (below: string) => {
    const entries = untilAllowedSync(() => readdirSync(path.join(folder, below), { withFileTypes: true }))
    for (const entry of entries) {
      const name = path.posix.join(below, entry.name)
      try {
        if (entry.isDirectory()) readFolder(name)
        else if (entry.isFile()) stamps[name] = stampOf(statSync(path.join(folder, name)))
      } catch (error) {
        if (isRefusal(error)) refused.push(name)
        // Image editors delete their temporary files at any moment
        else if (!isMissing(error)) throw error
      }
    }
  }
  readFolder('')
  return { stamps, refused }
}

export function areSameStamps(one: Stamps, other: Stamps): boolean {
  const names = Object.keys(one)
  return names.length === Object.keys(other).length && names.every(name => one[name] === other[name])
}
