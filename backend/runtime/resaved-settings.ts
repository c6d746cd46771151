import { isDeepStrictEqual } from 'node:util'
import { readModel } from '../models/encrypted-models.ts'
import { configurationExtension, parseConfiguration } from '../models/plain-models.ts'
import type { SealedEntry } from '../models/sealed-file.ts'
import { withNewExpressions } from './new-expressions.ts'

/** VTube Studio saves a model's configuration in every session, also without a change of the user. */

/** Member in which VTube Studio notes when it has saved the configuration. */
const saveNote = ['ModelSaveMetadata']
/** Members that also differ when the user has only used the model: they tell how it last stood on the stage. */
const usageNotes = [...saveNote, 'SavedModelPosition', 'SavedActiveExpressions']

export function isConfiguration(file: string): boolean {
  return file.endsWith(configurationExtension)
}

/** Leaves out the configurations that VTube Studio has saved again without a change since the model was delivered. */
export function withoutResaved(changes: readonly SealedEntry[], modelFile: string): readonly SealedEntry[] {
  const configurations = new Map(
    changes.filter(({ path }) => isConfiguration(path)).map(change => [change.path, change]),
  )
  const resaved: SealedEntry[] = []
  try {
    const delivered = configurations.size > 0 ? readModel(modelFile) : []
    for (const entry of delivered) {
      const change = configurations.get(entry.path)
      if (change && isSameFile(change, entry, saveNote)) resaved.push(change)
      configurations.delete(entry.path)
      if (configurations.size === 0) break
    }
  } catch {
    // Without a readable model file, all configurations count as changed
  }
  return changes.filter(change => !resaved.includes(change))
}

/**
 * True when the user has changed nothing between two states: they differ at most in how the model last stood on the
 * stage, and in the hotkeys of expressions that a new version of the model has brought.
 */
export function areSameChanges(
  before: readonly SealedEntry[],
  after: readonly SealedEntry[],
  expressionsBefore: readonly string[] | null,
): boolean {
  const files = new Map(after.map(entry => [entry.path, entry]))
  const isSame = (entry: SealedEntry) => {
    const other = files.get(entry.path)
    if (!expressionsBefore || !entry.content || !other?.content || !isConfiguration(entry.path)) {
      return isSameFile(entry, other, usageNotes)
    }
    const content = withNewExpressions(entry.content, other.content, expressionsBefore)
    return isSameFile({ ...entry, content }, other, usageNotes)
  }
  return before.length === after.length && before.every(isSame)
}

/** Compares two files. Configurations may differ in the members `notes`. */
function isSameFile(one: SealedEntry, other: SealedEntry | undefined, notes: readonly string[]): boolean {
  if (!one.content || !other?.content) return one.content === other?.content
  if (one.content.equals(other.content)) return true
  const [settings, others] = [one, other].map(({ content }) => parseConfiguration(String(content)))
  if (!isConfiguration(one.path) || !settings || !others) return false
  const withoutNotes = Object.fromEntries(notes.map(note => [note, null]))
  return isDeepStrictEqual({ ...settings, ...withoutNotes }, { ...others, ...withoutNotes })
}
