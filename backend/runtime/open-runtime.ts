import { readEach } from '../../platform/read-each.ts'
import { ActionFailure, reasonTextOf } from '../failures.ts'
import { VtsFolderMissing } from '../models/vts-folder.ts'
import { warnUser } from '../notices.ts'
import { installationAt, runningProgram } from '../vts/installation.ts'
import { continueRuntime, isAbandoned } from './abandoned-runtime.ts'
import { isDriveUp } from './drive.ts'
import { driveFailure } from './drive-failures.ts'
import type { PrepareRequest } from './prepare.ts'
import { ownProgram } from './program.ts'
import { pathsOf } from './projection.ts'
import { belongsToVts, moveToUnusedLetter, newSession, type RuntimeRecord, readRuntimes } from './record.ts'
import { releaseRuntime, warnOfDiscarded } from './release.ts'
import { isUnpacked, setTexturesEditable } from './unpacked-model.ts'
import { readWantedModel } from './wanted-model.ts'

/**
 * Returns the existing runtime or a new one. Releases other runtimes that use the same drive letter or VTube Studio
 * folder. Throws an `ActionFailure` when another running VTube Studio uses the drive letter, since it may be on air.
 */
export async function openRuntime(request: PrepareRequest): Promise<RuntimeRecord> {
  const { vtsFolder, letter, plainTextures, resident } = request
  const mode = request.slowMode ? 'slow' : 'drive'
  let existing: RuntimeRecord | null = null
  for (const runtime of await readableRuntimes(letter)) {
    const isSameFolder = await belongsToVts(runtime, vtsFolder)
    const isReusable =
      isSameFolder && runtime.letter === letter && (runtime.mode === mode || (await isUsedByVts(runtime)))
    const isForeign = !isSameFolder && runtime.letter === letter
    if (isForeign && (await isUsedByVts(runtime))) throw driveFailure('used_by_other_vts', letter)
    const isInTheWay = !isReusable && (isSameFolder || runtime.letter === letter)
    if (isInTheWay && resident && (await isUsersOwn(runtime))) throw new ActionFailure('Another runtime is in use')
    if (isReusable) existing = await continueRuntime(runtime)
    else if (isInTheWay) await releaseOrMove(runtime)
    // Release an unused runtime, too. If its changes can't be saved now, the next preparation tries again
    else if (await isAbandoned(runtime)) await release(runtime).catch(() => {})
  }
  if (existing && existing.plainTextures !== plainTextures) {
    const unpacked = existing.models.map(model => pathsOf(existing, model))
    // A texture that can't be changed costs only the choice whether it may be painted over
    await readEach(unpacked, async paths => isUnpacked(paths) && setTexturesEditable(paths, plainTextures))
  }
  return {
    ...(existing ?? { session: newSession(), models: [], damaged: {} }),
    vtsFolder,
    letter,
    mode: existing?.mode ?? mode,
    plainTextures,
    program: ownProgram(),
    resident: resident || (existing?.resident ?? false),
    preparedAt: Date.now(),
    isOnDisk: false,
  }
}

/**
 * True when the user has started the runtime while a start at sign-in was waiting, which must not replace it. Its
 * watchdog takes a moment to start.
 */
async function isUsersOwn(runtime: RuntimeRecord): Promise<boolean> {
  return Date.now() - runtime.preparedAt < 10_000 || !(await isAbandoned(runtime))
}

/**
 * Returns the runtimes on all drive letters. Warns of an unused one whose record can't be read; only that of the wanted
 * letter is needed.
 */
async function readableRuntimes(wantedLetter: string): Promise<readonly RuntimeRecord[]> {
  const { found, refused } = await readRuntimes()
  for (const { element: letter, error } of refused) {
    if (letter === wantedLetter) throw error
    const { zh, en, ja } = reasonTextOf(error)
    warnUser({
      zh: `无法读取虚拟盘 ${letter}: 上一次运行的记录，其中未保存的模型修改暂不可用。${zh}`,
      en: `The record of an earlier run on drive ${letter}: cannot be read. Model changes that it has not saved are not available now. ${en}`,
      ja: `ドライブ ${letter}: での以前の実行記録を読み取れません。その未保存のモデル変更は今は使用できません。${ja}`,
    })
  }
  return found
}

/**
 * True when VTube Studio uses the runtime, so that a change of slow mode has to wait. A drive doesn't count while the
 * user misses a model: it may be the reason.
 */
async function isUsedByVts(runtime: RuntimeRecord): Promise<boolean> {
  if ((await runningProgram(installationAt(runtime.vtsFolder))) === null) return false
  return runtime.mode === 'slow' || ((await isDriveUp(runtime)) && (await readWantedModel(runtime.vtsFolder)) === null)
}

/**
 * Releases a runtime to free its drive letter. If its disk isn't connected, only moves its record to another letter,
 * since the user may never connect that disk again.
 */
async function releaseOrMove(runtime: RuntimeRecord): Promise<void> {
  try {
    await release(runtime)
  } catch (error) {
    if (!(error instanceof VtsFolderMissing)) throw error
    await moveToUnusedLetter(runtime.letter)
  }
}

async function release(runtime: RuntimeRecord): Promise<void> {
  const { discarded } = await releaseRuntime(runtime)
  warnOfDiscarded(discarded)
}
