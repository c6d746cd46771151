import { ownFileName } from '../../platform/files.ts'
import type { Progress } from '../command.ts'
import { checkModel, fileStamp, findModelFiles, stemOf } from '../models/encrypted-models.ts'
import { DamagedFile } from '../models/sealed-file.ts'
import { listProtectedAssets, type ProtectedAsset } from '../protected/assets.ts'
import { showProtectedAssets } from '../protected/projection.ts'
import { installationAt, runningProgram } from '../vts/installation.ts'
import { refuseOutOfReach } from '../vts/out-of-reach.ts'
import { runtimeClaim, withClaim } from './claim.ts'
import { type DamagedModel, damagedFailure, describeDamaged } from './damaged-models.ts'
import { isDriveUp, startDrive, stopDrive } from './drive.ts'
import { RuntimeFailure } from './failures.ts'
import { findOldModels, removeOldModels } from './first-generation.ts'
import { findHeldFile, isLaidOut, isUsable, removeModel, unpackModel } from './live-model.ts'
import { loadChanges, removeUnfinished } from './model-cache.ts'
import { openRuntime } from './open-runtime.ts'
import { freeFolderName, livePlaceOf, makeLinks } from './projection.ts'
import { forgetRuntime, type LiveModel, type RuntimeRecord, saveRuntime } from './record.ts'
import { keepModel, releaseRuntime, tellDiscarded } from './release.ts'
import { startStandIn } from './watchdog-stand-in.ts'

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
  /** Null when there is nothing encrypted to show. */
  readonly runtime: RuntimeRecord | null
  /** Protected assets that VTube Studio can use now. */
  readonly assets: readonly ProtectedAsset[]
  readonly damaged: readonly DamagedModel[]
  /** A model that should have been renewed stays as it was: another program holds one of its files. */
  readonly heldFile: string | null
}

const nothingToShow: Prepared = { runtime: null, assets: [], damaged: [], heldFile: null }

/**
 * Makes all encrypted models available to VTube Studio. Models that are up already stay untouched, so it may run again
 * at any time. Throws a `RuntimeFailure`.
 */
export async function prepareRuntime(request: PrepareRequest): Promise<Prepared> {
  const { vtsFolder, progress } = request
  progress({ message: '扫描DAT文件...', percent: 5 })
  const files = await findModelFiles(vtsFolder)
  if (files.length === 0 && (await listProtectedAssets()).length === 0) return nothingToShow
  if (!request.slowMode) refuseOutOfReach(await runningProgram(installationAt(vtsFolder)))
  const oldModels = findOldModels(vtsFolder)
  if (oldModels.length > 0 && !request.confirmCleanup) throw oldModelsDetected(oldModels)
  return withClaim(runtimeClaim, async () => {
    await removeUnfinished()
    if (oldModels.length > 0) {
      progress({ message: '清理旧版本模型...', percent: 8 })
      removeOldModels(vtsFolder, oldModels)
    }
    return bringUp(await openRuntime(request), files, request)
  })
}

async function bringUp(opened: RuntimeRecord, files: readonly string[], request: PrepareRequest): Promise<Prepared> {
  const { progress } = request
  await startStandIn(opened)
  await saveRuntime(opened)
  if (opened.mode === 'drive' && !(await isDriveUp(opened))) {
    progress({ message: '启动虚拟文件系统...', percent: 10, scope: 'vfs' })
    await stopDrive(opened.letter)
    await startDrive(opened).catch(async error => {
      if (opened.models.length === 0) await forgetRuntime(opened.letter)
      throw error
    })
  }
  progress({ message: '验证文件完整性...', percent: 15, scope: 'encrypted_model' })
  const plan = await planModels(opened, files)
  for (const model of opened.models.filter(before => !plan.kept.includes(before))) {
    if ((await keepModel(opened, model)) === 'unusable') tellDiscarded([model.name])
    removeModel(livePlaceOf(opened, model))
  }
  const runtime = await layOut(opened, plan, progress)
  await saveRuntime(runtime)
  const damaged = files.filter(file => Object.hasOwn(runtime.damaged, stemOf(file))).map(describeDamaged)
  const assets = await showProtectedAssets(runtime)
  if (runtime.models.length === 0 && assets.length === 0) {
    await releaseRuntime(runtime)
    if (damaged.length === 0) return nothingToShow
    throw damagedFailure(damaged, 'ALL_DAT_CORRUPTED')
  }
  progress({ message: '创建符号链接...', percent: 90, scope: 'vfs' })
  makeLinks(runtime)
  return { runtime, assets, damaged, heldFile: plan.heldFile }
}

interface Plan {
  readonly kept: readonly LiveModel[]
  /** Model files that are still to be laid out. */
  readonly missing: readonly string[]
  readonly damaged: RuntimeRecord['damaged']
  readonly heldFile: string | null
}

/**
 * Finds out which models stay as they are. One whose model file has changed, or which VTube Studio has left half saved,
 * is laid out anew, unless the model file is damaged or the live model is in use: it may be on air.
 */
async function planModels(runtime: RuntimeRecord, files: readonly string[]): Promise<Plan> {
  const kept = await modelsWithoutFile(runtime, files)
  const missing: string[] = []
  const damaged: Record<string, string> = {}
  let heldFile: string | null = null
  for (const file of files) {
    const name = stemOf(file)
    const stamp = await fileStamp(file)
    const live = runtime.models.find(model => model.name === name && isLaidOut(livePlaceOf(runtime, model)))
    if (live?.stamp === stamp && (await isUsable(livePlaceOf(runtime, live)))) {
      kept.push(live)
      continue
    }
    const held = live ? findHeldFile(livePlaceOf(runtime, live)) : null
    heldFile ??= held
    let fault = runtime.damaged[name] === stamp ? stamp : null
    if (live) fault ??= findFault(file, stamp)
    if (fault !== null) damaged[name] = fault
    if (live && (held !== null || fault !== null)) kept.push(live)
    else if (fault === null) missing.push(file)
  }
  return { kept, missing, damaged, heldFile }
}

/** Whose model file was deleted. Until VTube Studio is closed they may be on air, and it could not load them again. */
async function modelsWithoutFile(runtime: RuntimeRecord, files: readonly string[]): Promise<LiveModel[]> {
  const names = files.map(stemOf)
  const found = runtime.models.filter(model => !names.includes(model.name) && isLaidOut(livePlaceOf(runtime, model)))
  const isRunning = found.length > 0 && (await runningProgram(installationAt(runtime.vtsFolder))) !== null
  return isRunning ? found : []
}

/** Decrypts the models that are not there yet. Damaged ones are left out and remembered. */
async function layOut(
  runtime: RuntimeRecord,
  plan: Plan,
  progress: PrepareRequest['progress'],
): Promise<RuntimeRecord> {
  const fresh: (LiveModel & { readonly file: string })[] = []
  for (const file of plan.missing) {
    const name = stemOf(file)
    // without a stamp, what a crash leaves of it does not pass for a model
    const folder = freeFolderName(runtime, ownFileName(name), [...plan.kept, ...fresh])
    fresh.push({ name, folder, stamp: '', file })
  }
  await saveRuntime({ ...runtime, models: [...plan.kept, ...fresh], damaged: plan.damaged })
  const models = [...plan.kept]
  const damaged = { ...plan.damaged }
  for (const [index, { file, ...model }] of fresh.entries()) {
    const stamp = await fileStamp(file)
    const changes = loadChanges(model.name)
    const message = changes.length > 0 ? `从缓存加载 ${model.name}` : '解密DAT文件...'
    const percent = 20 + Math.round((65 * index) / fresh.length)
    progress({ message, percent, scope: 'encrypted_model' })
    const place = livePlaceOf(runtime, model)
    try {
      await unpackModel(file, place, changes, runtime.plainTextures)
      models.push({ ...model, stamp })
    } catch (error) {
      removeModel(place)
      damaged[model.name] = faultIn(error, file, stamp)
    }
  }
  return { ...runtime, models, damaged }
}

function findFault(file: string, stamp: string): string | null {
  try {
    checkModel(file)
    return null
  } catch (error) {
    return faultIn(error, file, stamp)
  }
}

/**
 * The stamp to remember a fault by. One model must not keep the others away, so only what would stop them too ends
 * everything. A file that cannot be read now may be whole: it gets no stamp and is tried again.
 */
function faultIn(error: unknown, file: string, stamp: string): string {
  const { path: place, code = '', syscall } = error as NodeJS.ErrnoException
  if (place === file) return ''
  // what the system has nothing to do with lies in the model
  if (error instanceof DamagedFile || !syscall || faultsOfNames.includes(code)) return stamp
  throw error
}
/** The model holds paths that this system cannot have. */
const faultsOfNames = ['ENAMETOOLONG', 'EINVAL', 'EISDIR', 'ENOTDIR', 'EEXIST']

function oldModelsDetected(names: readonly string[]): RuntimeFailure {
  const text = {
    zh: '检测到旧版启动器留下的模型',
    en: 'Models of the previous launcher were found',
    ja: '以前のランチャーのモデルが見つかりました',
  }
  return new RuntimeFailure('OLD_MODELS_DETECTED', text, { old_models: names })
}
