import { randomBytes } from 'node:crypto'
import type { Progress } from '../command.ts'
import { fileStamp, findModelFiles, stemOf } from '../models/encrypted-models.ts'
import { DamagedFile } from '../models/sealed-file.ts'
import { withClaim } from './claim.ts'
import { type DamagedModel, damagedFailure, describeDamaged } from './damaged-models.ts'
import { isDriveUp, startDrive, stopDrive } from './drive.ts'
import { RuntimeFailure } from './failures.ts'
import { findOldModels, removeOldModels } from './first-generation.ts'
import { findHeldFile, isLaidOut, removeModel, unpackModel } from './live-model.ts'
import { loadChanges } from './model-cache.ts'
import { ownProgram } from './program.ts'
import { freeFolderName, livePlaceOf, makeLinks } from './projection.ts'
import { allRuntimes, type LiveModel, type RuntimeRecord, sameFolder, saveRuntime } from './record.ts'
import { keepModel, releaseRuntime } from './release.ts'

export interface PrepareRequest {
  readonly vtsFolder: string
  readonly letter: string
  readonly slowMode: boolean
  readonly plainTextures: boolean
  readonly resident: boolean
  /** The user has agreed to the removal of what the previous launcher left. */
  readonly confirmCleanup: boolean
  progress(progress: Progress): void
}

export interface Prepared {
  /** Null when the folder holds no encrypted models. */
  readonly runtime: RuntimeRecord | null
  readonly damaged: readonly DamagedModel[]
  /** A model that should have been renewed stays as it was: another program holds one of its files. */
  readonly heldFile: string | null
}

/**
 * Makes all encrypted models available to VTube Studio. Models that are up already stay untouched, so it may run again
 * at any time. Throws a `RuntimeFailure`.
 */
export async function prepareRuntime(request: PrepareRequest): Promise<Prepared> {
  const { vtsFolder, progress } = request
  progress({ message: '扫描DAT文件...', percent: 5 })
  const files = await findModelFiles(vtsFolder)
  if (files.length === 0) return { runtime: null, damaged: [], heldFile: null }
  const oldModels = findOldModels(vtsFolder)
  if (oldModels.length > 0 && !request.confirmCleanup) throw oldModelsDetected(oldModels)
  return withClaim('runtime', async () => {
    if (oldModels.length > 0) {
      progress({ message: '清理旧版本模型...', percent: 8 })
      removeOldModels(vtsFolder, oldModels)
    }
    return bringUp(await openRuntime(request), files, request)
  })
}

/** The runtime that is there already, or a new one. What is in its way is saved and taken away. */
async function openRuntime(request: PrepareRequest): Promise<RuntimeRecord> {
  const { vtsFolder, letter, plainTextures, resident } = request
  const mode = request.slowMode ? 'slow' : 'drive'
  let existing: RuntimeRecord | null = null
  for (const runtime of await allRuntimes()) {
    const isSamePlace = sameFolder(runtime.vtsFolder, vtsFolder)
    if (isSamePlace && runtime.letter === letter && runtime.mode === mode) existing = runtime
    else if (isSamePlace || runtime.letter === letter) await releaseRuntime(runtime)
  }
  const session = existing?.session ?? randomBytes(6).toString('hex')
  const fresh = { session, drive: null, watchdog: null, models: [], damaged: {} }
  return {
    ...(existing ?? fresh),
    ...{ vtsFolder, letter, mode, plainTextures, program: ownProgram() },
    resident: resident || (existing?.resident ?? false),
  }
}

async function bringUp(opened: RuntimeRecord, files: readonly string[], request: PrepareRequest): Promise<Prepared> {
  const { progress } = request
  let runtime = opened
  if (runtime.mode === 'drive' && !(await isDriveUp(runtime))) {
    progress({ message: '启动虚拟文件系统...', percent: 10, scope: 'vfs' })
    await stopDrive(runtime, runtime.drive)
    await saveRuntime(runtime)
    runtime = { ...runtime, drive: await startDrive(runtime) }
    await saveRuntime(runtime)
  }
  progress({ message: '验证文件完整性...', percent: 15, scope: 'encrypted_model' })
  const plan = await planModels(runtime, files)
  // what is still to be laid out has no stamp, so that a crash leaves nothing that would pass for a model
  runtime = { ...runtime, models: plan.models }
  await saveRuntime(runtime)
  runtime = await layOut(runtime, files, progress)
  const damaged = files.filter(file => stemOf(file) in runtime.damaged).map(describeDamaged)
  if (runtime.models.length === 0) {
    await releaseRuntime(runtime)
    throw damagedFailure(damaged, 'ALL_DAT_CORRUPTED')
  }
  progress({ message: '创建符号链接...', percent: 90, scope: 'vfs' })
  await saveRuntime(runtime)
  makeLinks(runtime)
  return { runtime, damaged, heldFile: plan.heldFile }
}

/**
 * Finds out which models stay as they are. Of all others the user's changes are saved, since their live files go: the
 * model file is new, or has been deleted.
 */
async function planModels(runtime: RuntimeRecord, files: readonly string[]) {
  const models: LiveModel[] = []
  let heldFile: string | null = null
  for (const file of files) {
    const name = stemOf(file)
    const stamp = await fileStamp(file)
    const before = runtime.models.find(model => model.name === name)
    const place = before && livePlaceOf(runtime, before)
    if (before && place && isLaidOut(place)) {
      const held = before.stamp === stamp ? null : findHeldFile(place)
      heldFile ??= held
      if (before.stamp === stamp || held) {
        models.push(before)
        continue
      }
    }
    if (runtime.damaged[name] === stamp) continue
    const taken = [...runtime.models, ...models].map(model => model.folder)
    const folder = before?.folder ?? freeFolderName(runtime.vtsFolder, runtime.letter, name, taken)
    models.push({ name, folder, stamp: '' })
  }
  for (const model of runtime.models.filter(before => !models.includes(before))) {
    await keepModel(runtime, model)
    removeModel(livePlaceOf(runtime, model))
  }
  return { models, heldFile }
}

/** Decrypts the models that are not there yet. Damaged ones are left out and remembered. */
async function layOut(
  runtime: RuntimeRecord,
  files: readonly string[],
  progress: PrepareRequest['progress'],
): Promise<RuntimeRecord> {
  const models: LiveModel[] = []
  const damaged = { ...runtime.damaged }
  for (const [index, model] of runtime.models.entries()) {
    const file = files.find(candidate => stemOf(candidate) === model.name)
    if (model.stamp !== '' || !file) {
      models.push(model)
      continue
    }
    const stamp = (await fileStamp(file)) ?? ''
    const changes = loadChanges(model.name)
    const message = changes.length > 0 ? `从缓存加载 ${model.name}` : '解密DAT文件...'
    progress({ message, percent: 20 + Math.round((65 * index) / runtime.models.length), scope: 'encrypted_model' })
    const place = livePlaceOf(runtime, model)
    try {
      await unpackModel(file, place, changes, runtime.plainTextures)
      models.push({ ...model, stamp })
      delete damaged[model.name]
    } catch (error) {
      if (!(error instanceof DamagedFile)) throw error
      removeModel(place)
      damaged[model.name] = stamp
    }
  }
  return { ...runtime, models, damaged }
}

function oldModelsDetected(names: readonly string[]): RuntimeFailure {
  const text = {
    zh: '检测到旧版启动器留下的模型',
    en: 'Models of the previous launcher were found',
    ja: '以前のランチャーのモデルが見つかりました',
  }
  return new RuntimeFailure('OLD_MODELS_DETECTED', text, { old_models: names })
}
