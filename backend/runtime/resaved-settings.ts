import { isDeepStrictEqual } from 'node:util'
import { readModel } from '../models/encrypted-models.ts'
import { configurationExtension, parseConfiguration } from '../models/plain-models.ts'
import type { SealedEntry } from '../models/sealed-file.ts'

/**
 * VTube Studio saves a model's configuration in every session, and notes the time in `ModelSaveMetadata`. A configuration
 * that differs only in that note is no change of the user.
 */

export function isConfiguration(file: string): boolean {
  return file.endsWith(configurationExtension)
}

/** Leaves out the configurations that VTube Studio has saved again without a change since the model was delivered. */
export function withoutResaved(changes: readonly SealedEntry[], modelFile: string): readonly SealedEntry[] {
  const configurations = new Map(changes.filter(isSavedConfiguration).map(change => [change.path, change]))
  const resaved: SealedEntry[] = []
  try {
    const delivered = configurations.size > 0 ? readModel(modelFile) : []
    for (const entry of delivered) {
      const change = configurations.get(entry.path)
      if (change && isSameFile(change, entry)) resaved.push(change)
      configurations.delete(entry.path)
      if (configurations.size === 0) break
    }
  } catch {
    // Without a readable model file, all configurations count as changed
  }
  return changes.filter(change => !resaved.includes(change))
}

/** True when two sets of changed files differ at most in VTube Studio's notes. */
export function areSameChanges(one: readonly SealedEntry[], other: readonly SealedEntry[]): boolean {
  const files = new Map(other.map(entry => [entry.path, entry]))
  return one.length === other.length && one.every(entry => isSameFile(entry, files.get(entry.path)))
}

function isSavedConfiguration(entry: SealedEntry): boolean {
  return entry.content !== null && isConfiguration(entry.path)
}

function isSameFile(one: SealedEntry, other: SealedEntry | undefined): boolean {
  if (!one.content || !other?.content) return one.content === other?.content
  return (
    one.content.equals(other.content) || (isConfiguration(one.path) && haveSameSettings(one.content, other.content))
  )
}

function haveSameSettings(one: Buffer, other: Buffer): boolean {
  const [settings, otherSettings] = [one, other].map(content => parseConfiguration(String(content)))
  if (!settings || !otherSettings) return false
  return isDeepStrictEqual({ ...settings, ModelSaveMetadata: null }, { ...otherSettings, ModelSaveMetadata: null })
}
