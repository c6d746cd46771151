import path from 'node:path'
import { readEach, requireAll } from '../../platform/read-each.ts'
import type { AnyAnswer } from '../../shared/results.ts'
import { findModelFiles, stemOf } from '../models/encrypted-models.ts'
import {
  backUpChanges,
  findLastRestore,
  findReplacedStates,
  findUndoableResets,
  type LastRestore,
  modelsResetSince,
  putBack,
  putBackAll,
  type ReplacedStates,
  type Reset,
  type Restore,
  rememberRestore,
  undoReset,
  undoResetsSince,
} from './model-backups.ts'
import { changedModels, exchangeStates, isAsDelivered, type SavedState, savedStateOf } from './model-cache.ts'
import { dropPendingHotkeys, pathOf } from './reset.ts'

/**
 * "Restore Previous" takes back what happened last: a reset with all changes since, or else the last session that has
 * changed models. Pressed again, it reverses that; pressed once more, it takes back an older session instead, and at last
 * brings back what earlier resets and restores have replaced. An undone reset is only reversed when nothing older is
 * left, since "Reset" repeats it at any time.
 *
 * Call this only after the runtime was stopped, when all changes are saved. `resetBackup` is the path of a reset's
 * backup, which is then restored whatever was changed since; or empty.
 */
export async function restorePreviousModels(vtsFolder: string, resetBackup = ''): Promise<AnyAnswer> {
  const models = (await findModelFiles(vtsFolder)).map(file => savedStateOf(stemOf(file)))
  const wantedReset = path.basename(resetBackup)
  const resetSince = await modelsResetSince(wantedReset)
  const wanted = namesOf(models).filter(name => resetSince.includes(name))
  if (wanted.length > 0) {
    return changeModels({ models: wanted, kind: 'reset', skipped: 0, since: '' }, async names => {
      await undoResetsSince(wantedReset, names)
      return []
    })
  }
  const [resets, last] = [await findUndoableResets(), await findLastRestore()]
  const replaced = await findReplacedStates(models)
  const { backup, ...restore } = chooseRestore(models, resets, replaced, last)
  return changeModels(restore, async names => {
    const results = await readEach(names, async name => {
      const reset = resets.get(name)
      if (restore.kind === 'reversal' && last) await putBack(name, last.backup)
      else if (backup) await putBack(name, backup)
      else if (reset) await undoReset(name, reset.backup)
      else return (await exchangeStates(name)) ? [] : [name]
      return []
    })
    return requireAll(results).flat()
  })
}

/** Decides what to restore. `resets` are those that can be undone, by the name of the model. */
function chooseRestore(
  models: readonly SavedState[],
  resets: ReadonlyMap<string, Reset>,
  replaced: readonly ReplacedStates[],
  last: LastRestore | null,
): Restore & Partial<ReplacedStates> {
  const lastReset = latest(models.map(({ name }) => resets.get(name)?.at ?? ''))
  const lastChange = latest([lastReset, ...models.map(({ savedAt }) => savedAt)])
  /** Null when something was changed since the last restore. */
  const before = last && last.at > lastChange ? last : null
  if (before?.kind === 'changes') return { ...before, kind: 'reversal', skipped: before.skipped + 1 }

  // After a reversal, the same choices are left as before the restore that it has reversed
  const isReversed = before?.kind === 'reversal'
  const since = isReversed ? before.since : latest([lastReset, last?.at ?? ''])
  const skipped = isReversed ? before.skipped : 0
  const inReset = models.filter(({ name }) => resets.get(name)?.at === lastReset)
  const others = models.filter(model => model.hasChanges && !inReset.includes(model))
  const changedSince = others.filter(({ savedAt }) => savedAt >= since)
  if (inReset.length > 0 && changedSince.length === 0)
    return { models: namesOf(inReset), kind: 'reset', skipped, since }

  const sessions = sessionsOf(others.filter(({ isRestored }) => !isRestored)).filter(
    (session, index) =>
      session.some(({ olderSavedAt }) => olderSavedAt !== '') || (index === 0 && before?.kind !== 'reset'),
  )
  const recent = inReset.length > 0 ? [[...inReset, ...changedSince], ...sessions] : sessions
  // Restores of earlier launcher versions are only known by the newer state that they have left
  const inNoBackup = others.filter(
    ({ name, isRestored }) => isRestored && !replaced.some(({ models }) => models.includes(name)),
  )
  const choices: readonly (Partial<ReplacedStates> & Pick<Restore, 'models'>)[] = [
    ...recent.map(choice => ({ models: namesOf(choice) })),
    ...(before?.kind === 'reset' ? [] : replaced),
    ...(before?.kind === 'reset' || inNoBackup.length === 0 ? [] : [{ models: namesOf(inNoBackup) }]),
  ]
  const choice = choices[skipped % choices.length]
  if (choice) return { ...choice, kind: 'changes', skipped, since }
  return { models: before?.models ?? [], kind: 'reversal', skipped, since }
}

/** Groups models by the session that has changed them last, the newest session first. */
function sessionsOf(models: readonly SavedState[]): readonly (readonly SavedState[])[] {
  const newestFirst = models.toSorted((one, other) => (one.savedAt > other.savedAt ? -1 : 1))
  return [...Map.groupBy(newestFirst, ({ session }) => session).values()]
}

function namesOf(models: readonly SavedState[]): readonly string[] {
  return models.map(({ name }) => name)
}

function latest(times: readonly string[]): string {
  return times.toSorted().at(-1) ?? ''
}

/**
 * Backs up the models, then changes them all, or none if that fails. `change` returns those that start from their model
 * files now.
 */
async function changeModels(
  restore: Restore,
  change: (models: readonly string[]) => Promise<readonly string[]>,
): Promise<AnyAnswer> {
  const backup = await backUpChanges('restore', restore.models)
  const { name, folder, models } = backup
  await dropPendingHotkeys(models)
  try {
    const reset = await change(models)
    if (models.length > 0) await rememberRestore(name, { ...restore, models })
    return { success: true, ...(await resultOf(restore, models, reset)), ...pathOf(folder) }
  } catch (error) {
    await putBackAll(backup)
    throw error
  }
}

async function resultOf({ kind }: Restore, models: readonly string[], reset: readonly string[]) {
  const counts = { restored_count: models.length - reset.length, reset_count: reset.length }
  if (kind === 'reset') return { mode: 'reset_undone', ...counts, restored_models: models }
  if (kind === 'reversal') return { mode: 'restore_undone', ...counts }
  if ((await changedModels()).every(isAsDelivered)) return { mode: 'full_reset_fallback', ...counts }
  return { mode: reset.length > 0 ? 'previous_restored_partial' : 'previous_restored', ...counts }
}
