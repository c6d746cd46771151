import path from 'node:path'
import { recordOf, textOf, type UnknownRecord } from '../../shared/records.ts'
import { parseConfiguration } from '../models/plain-models.ts'
import { hotkeysOf } from '../vts/hotkey-plan.ts'

/** Returns the names of the expression files among a model's files. */
export function expressionsAmong(files: readonly string[]): string[] {
  return files.map(file => path.posix.basename(file)).filter(name => name.endsWith('.exp3.json'))
}

/**
 * Adds the hotkeys of expressions that only the new version of a model has to the user's configuration. It takes the
 * place of the model's own, so a new expression would have neither card nor key. `before` names the expressions of the
 * version that the user has changed.
 */
export function withNewExpressions(saved: Buffer, delivered: Buffer, before: readonly string[]): Buffer {
  const [model, newModel] = [saved, delivered].map(content => parseConfiguration(String(content)))
  if (!model || !newModel) return saved
  const hotkeys = hotkeysOf(model)
  const known = new Set([...before, ...hotkeys.flatMap(expressionOf)])
  const added = hotkeysOf(newModel).filter(hotkey => expressionOf(hotkey).some(name => !known.has(name)))
  if (added.length === 0) return saved
  const usedKeys = new Set(hotkeys.map(keysOf))
  const all = [...hotkeys, ...added.map(hotkey => (usedKeys.has(keysOf(hotkey)) ? withoutKeys(hotkey) : hotkey))]
  return Buffer.from(JSON.stringify({ ...model, Hotkeys: all }, null, 4))
}

/** Returns the file name of the expression that a hotkey toggles; nothing for other hotkeys. */
function expressionOf({ Action, File }: UnknownRecord): string[] {
  return Action === 'ToggleExpression' ? [path.posix.basename(textOf(File))] : []
}

function keysOf({ Triggers }: UnknownRecord): string {
  const { Trigger1, Trigger2, Trigger3 } = recordOf(Triggers)
  return [Trigger1, Trigger2, Trigger3].map(textOf).filter(Boolean).sort().join(' + ')
}

/** The user has given these keys to another hotkey. */
function withoutKeys(hotkey: UnknownRecord): UnknownRecord {
  return { ...hotkey, Triggers: { ...recordOf(hotkey.Triggers), Trigger1: '', Trigger2: '', Trigger3: '' } }
}
