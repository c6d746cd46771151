import { isSamePath } from '../../platform/files.ts'
import { installationAt, runningProgram } from '../vts/installation.ts'
import { takeUp } from './cut-off.ts'
import { isDriveUp } from './drive.ts'
import { isLaidOut, setTexturesEditable } from './live-model.ts'
import type { PrepareRequest } from './prepare.ts'
import { ownProgram } from './program.ts'
import { livePlaceOf } from './projection.ts'
import { allRuntimes, newSession, type RuntimeRecord } from './record.ts'
import { releaseRuntime, tellDiscarded } from './release.ts'
import { readWanted } from './wanted-model.ts'

/** The runtime that is there already, or a new one. What is in its way is saved and taken away. */
export async function openRuntime(request: PrepareRequest): Promise<RuntimeRecord> {
  const { vtsFolder, letter, plainTextures, resident } = request
  const mode = request.slowMode ? 'slow' : 'drive'
  let existing: RuntimeRecord | null = null
  for (const runtime of await allRuntimes()) {
    const isSamePlace = isSamePath(runtime.vtsFolder, vtsFolder)
    const isFitting = isSamePlace && runtime.letter === letter && (runtime.mode === mode || (await isServing(runtime)))
    if (isFitting) existing = await takeUp(runtime)
    else if (isSamePlace || runtime.letter === letter) await giveWay(runtime)
  }
  if (existing && existing.plainTextures !== plainTextures) {
    const places = existing.models.map(model => livePlaceOf(existing, model))
    for (const place of places.filter(isLaidOut)) await setTexturesEditable(place, plainTextures)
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
 * A change of slow mode waits until VTube Studio is closed, since the models may be on air. Only when its user misses one
 * the drive may be the reason.
 */
async function isServing(runtime: RuntimeRecord): Promise<boolean> {
  if ((await runningProgram(installationAt(runtime.vtsFolder))) === null) return false
  return runtime.mode === 'slow' || ((await isDriveUp(runtime)) && (await readWanted(runtime.vtsFolder)) === null)
}

async function giveWay(runtime: RuntimeRecord): Promise<void> {
  const { discarded } = await releaseRuntime(runtime)
  tellDiscarded(discarded)
}
