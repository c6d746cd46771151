import { ownFileName } from '../../platform/files.ts'
import type { Progress } from '../command.ts'
import { type ActionFailure, failureWithCode } from '../failures.ts'
import { checkModel, fileStamp, findModelFiles, stemOf } from '../models/encrypted-models.ts'
import { DamagedFile } from '../models/sealed-file.ts'
import { listProtectedAssets, type ProtectedAsset } from '../protected/assets.ts'
import { showProtectedAssets } from '../protected/projection.ts'
import { installationAt, runningProgram } from '../vts/installation.ts'
import { refuseOutOfReach } from '../vts/out-of-reach.ts'
import { type DamagedModel, damagedFailure, describeDamaged } from './damaged-models.ts'
import { isDriveUp, startDrive, stopDrive } from './drive.ts'
import { findOldModels, removeOldModels } from './first-generation.ts'
import { loadChanges, removeUnfinished, warnIfDisconnected } from './model-cache.ts'
import { openRuntime } from './open-runtime.ts'
import { freeFolderName, makeLinks, pathsOf } from './projection.ts'
import { forgetRuntime, type RuntimeRecord, saveRuntime, type UnpackedModel } from './record.ts'
import { releaseRuntime, saveModelChanges, warnOfDiscarded } from './release.ts'
import { runtimeLock, withLock } from './runtime-lock.ts'
import { findLockedFile, isUnpacked, isUsable, removeModel, unpackModel } from './unpacked-model.ts'
import { startStandIn } from './watchdog-stand-in.ts'

export interface PrepareRequest {
  readonly vtsFolder: string
  readonly letter: string
  readonly slowMode: boolean
  readonly plainTextures: boolean
  readonly resident: boolean
  /** True when the user has agreed to delete the models that the launcher's first version has left. */
  readonly confirmCleanup: boolean
  progress(progress: Progress): void
}

export interface Prepared {
  /** Null when there are no encrypted models or assets. */
  readonly runtime: RuntimeRecord | null
  /** Encrypted assets that VTube Studio can use now. */
  readonly assets: readonly ProtectedAsset[]
  readonly damaged: readonly DamagedModel[]
  /** A file that another program has locked, so that its model could not be updated; or null. */
  readonly lockedFile: string | null
}

const nothingToShow: Prepared = { runtime: null, assets: [], damaged: [], lockedFile: null }

/**
 * Makes all encrypted models available to VTube Studio. Models that are already available stay untouched, so this may
 * run at any time. Throws an `ActionFailure`.
 */
export async function prepareRuntime(request: PrepareRequest): Promise<Prepared> {
  const { vtsFolder, progress } = request
  progress({ message: '扫描DAT文件...', percent: 5 })
  const files = await findModelFiles(vtsFolder)
  if (files.length === 0 && (await listProtectedAssets()).length === 0) return nothingToShow
  if (!request.slowMode) refuseOutOfReach(await runningProgram(installationAt(vtsFolder)))
  const oldModels = findOldModels(vtsFolder)
  if (oldModels.length > 0 && !request.confirmCleanup) throw oldModelsDetected(oldModels)
  return withLock(runtimeLock, async () => {
    await removeUnfinished()
    if (oldModels.length > 0) {
      progress({ message: '清理旧版本模型...', percent: 8 })
      removeOldModels(vtsFolder, oldModels)
    }
    return makeAvailable(await openRuntime(request), files, request)
  })
}

async function makeAvailable(
  opened: RuntimeRecord,
  files: readonly string[],
  request: PrepareRequest,
): Promise<Prepared> {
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
    if ((await saveModelChanges(opened, model)) === 'unusable') warnOfDiscarded([model.name])
    removeModel(pathsOf(opened, model))
  }
  const runtime = await unpackMissing(opened, plan, progress)
  await saveRuntime(runtime)
  const damaged = files.filter(file => Object.hasOwn(runtime.damaged, stemOf(file))).map(describeDamaged)
  const assets = await showProtectedAssets(runtime)
  // A model file that is in use may be intact: keep the runtime for the next preparation, which tries it again
  const mayHaveModels = runtime.models.length > 0 || damaged.some(({ isInUse }) => isInUse)
  if (!mayHaveModels && assets.length === 0) {
    await releaseRuntime(runtime)
    if (damaged.length === 0) return nothingToShow
    throw damagedFailure(damaged, 'ALL_DAT_CORRUPTED')
  }
  progress({ message: '创建符号链接...', percent: 90, scope: 'vfs' })
  makeLinks(runtime)
  return { runtime, assets, damaged, lockedFile: plan.lockedFile }
}

interface Plan {
  readonly kept: readonly UnpackedModel[]
  /** Model files that have yet to be unpacked. */
  readonly missing: readonly string[]
  readonly damaged: RuntimeRecord['damaged']
  readonly lockedFile: string | null
}

/**
 * Decides which models to unpack again: those whose model file has changed, or whose unpacked configuration is damaged.
 * Keeps a model if its model file is damaged, or if its unpacked files are in use: it may be on air.
 */
async function planModels(runtime: RuntimeRecord, files: readonly string[]): Promise<Plan> {
  const kept = await modelsWithoutFile(runtime, files)
  const missing: string[] = []
  const damaged: Record<string, string> = {}
  let lockedFile: string | null = null
  for (const file of files) {
    const name = stemOf(file)
    const stamp = await fileStamp(file).catch(() => null)
    const unpacked = runtime.models.find(model => model.name === name && isUnpacked(pathsOf(runtime, model)))
    if (unpacked && unpacked.stamp === stamp && (await isUsable(pathsOf(runtime, unpacked)))) {
      kept.push(unpacked)
      continue
    }
    const lockedNow = unpacked ? findLockedFile(pathsOf(runtime, unpacked)) : null
    lockedFile ??= lockedNow
    let damageStamp = stamp === null ? unreadable : runtime.damaged[name] === stamp ? stamp : null
    if (unpacked && stamp !== null) damageStamp ??= findDamage(file, stamp)
    if (damageStamp !== null) damaged[name] = damageStamp
    if (unpacked && (lockedNow !== null || damageStamp !== null)) kept.push(unpacked)
    else if (damageStamp === null) missing.push(file)
  }
  return { kept, missing, damaged, lockedFile }
}

/**
 * Returns unpacked models whose model file was deleted. While VTube Studio runs they are kept, since it may show them.
 */
async function modelsWithoutFile(runtime: RuntimeRecord, files: readonly string[]): Promise<UnpackedModel[]> {
  const names = files.map(stemOf)
  const found = runtime.models.filter(model => !names.includes(model.name) && isUnpacked(pathsOf(runtime, model)))
  const isRunning = found.length > 0 && (await runningProgram(installationAt(runtime.vtsFolder))) !== null
  return isRunning ? found : []
}

/** Unpacks the missing models. Skips damaged ones, and remembers their stamps. */
async function unpackMissing(
  runtime: RuntimeRecord,
  plan: Plan,
  progress: PrepareRequest['progress'],
): Promise<RuntimeRecord> {
  const newModels: (UnpackedModel & { readonly file: string })[] = []
  for (const file of plan.missing) {
    const name = stemOf(file)
    // No stamp yet, so that a half-unpacked model isn't used after a crash
    const folder = freeFolderName(runtime, ownFileName(name), [...plan.kept, ...newModels])
    newModels.push({ name, folder, stamp: '', file })
  }
  await saveRuntime({ ...runtime, models: [...plan.kept, ...newModels], damaged: plan.damaged })
  if (newModels.length > 0) await warnIfDisconnected()
  const models = [...plan.kept]
  const damaged = { ...plan.damaged }
  for (const [index, { file, ...model }] of newModels.entries()) {
    const changes = loadChanges(model.name)
    const message = changes.length > 0 ? `从缓存加载 ${model.name}` : '解密DAT文件...'
    const percent = 20 + Math.round((65 * index) / newModels.length)
    progress({ message, percent, scope: 'encrypted_model' })
    const place = pathsOf(runtime, model)
    let stamp = unreadable
    try {
      stamp = await fileStamp(file)
      await unpackModel(file, place, changes, runtime.plainTextures)
      models.push({ ...model, stamp })
    } catch (error) {
      removeModel(place)
      damaged[model.name] = damageStampOf(error, file, stamp)
    }
  }
  return { ...runtime, models, damaged }
}

function findDamage(file: string, stamp: string): string | null {
  try {
    checkModel(file)
    return null
  } catch (error) {
    return damageStampOf(error, file, stamp)
  }
}

/** Stamp of a model file that could not be read. The next preparation tries it again. */
const unreadable = ''

/**
 * Returns the stamp under which a model file is remembered as damaged, or `unreadable` when it may be intact. Throws
 * errors that would stop the other models, too, such as a full disk.
 */
function damageStampOf(error: unknown, file: string, stamp: string): string {
  const { path: place, code = '', syscall } = error as NodeJS.ErrnoException
  // Errors while reading, such as for a bad sector, name no file. Only the model file is read here
  if (place === file || syscall === 'read') return unreadable
  // Errors that don't come from the system are caused by the model file
  if (error instanceof DamagedFile || !syscall || fileNameErrors.includes(code)) return stamp
  throw error
}
/** Errors for file names in the model that the system doesn't allow. */
const fileNameErrors = ['ENAMETOOLONG', 'EINVAL', 'EISDIR', 'ENOTDIR', 'EEXIST']

function oldModelsDetected(names: readonly string[]): ActionFailure {
  const text = {
    zh: '检测到旧版启动器留下的模型',
    en: 'Models of the previous launcher were found',
    ja: '以前のランチャーのモデルが見つかりました',
  }
  return failureWithCode('OLD_MODELS_DETECTED', text, { old_models: names })
}
