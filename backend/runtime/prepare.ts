import { ownFileName } from '../../platform/files.ts'
import type { Progress, Step } from '../command.ts'
import { type ActionFailure, failureWithCode, reasonTextOf } from '../failures.ts'
import { fileStamp, findModelFiles, stemOf } from '../models/encrypted-models.ts'
import { warnUser } from '../notices.ts'
import { foundAssets, type ProtectedAsset, readProtectedAssets } from '../protected/assets.ts'
import { showProtectedAssets } from '../protected/projection.ts'
import { installationAt, runningProgram } from '../vts/installation.ts'
import { refuseOutOfReach } from '../vts/out-of-reach.ts'
import { type DamagedModel, damagedFailure, damageStampOf, describeDamaged, unreadable } from './damaged-models.ts'
import { isDriveUp, startDrive, stopDrive } from './drive.ts'
import { findOldModels, removeOldModels } from './first-generation.ts'
import { loadChanges, type ModelChanges, removeUnfinished, warnIfDisconnected } from './model-cache.ts'
import { openRuntime } from './open-runtime.ts'
import { type ModelPlan, planModels, removeOutdated } from './plan-models.ts'
import { freeFolderName, makeLinks, pathsOf } from './projection.ts'
import { forgetRuntime, type RuntimeRecord, saveRuntime, type UnpackedModel } from './record.ts'
import { releaseRuntime } from './release.ts'
import { runtimeLock, withLock } from './runtime-lock.ts'
import { removeModel, unpackModel } from './unpacked-model.ts'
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
  /** Called when no other process can start or stop the runtime any more. Nothing is prepared when it returns false. */
  isStillWanted?(): Promise<boolean>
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
  progress({ key: 'progress.scanningDat', message: '扫描DAT文件...', percent: 5 })
  const files = await findModelFiles(vtsFolder)
  if (files.length === 0 && foundAssets(await readProtectedAssets()).length === 0) return nothingToShow
  if (!request.slowMode) refuseOutOfReach(await runningProgram(installationAt(vtsFolder)))
  const oldModels = findOldModels(vtsFolder)
  if (oldModels.length > 0 && !request.confirmCleanup) throw oldModelsDetected(oldModels)
  return withLock(runtimeLock, async () => {
    if (request.isStillWanted && !(await request.isStillWanted())) return nothingToShow
    await removeUnfinished()
    if (oldModels.length > 0) {
      progress({ key: 'progress.cleaningOldModels', message: '清理旧版本模型...', percent: 8 })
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
  progress({ key: 'progress.validatingFiles', message: '验证文件完整性...', percent: 10, scope: 'encrypted_model' })
  const plan = await removeOutdated(opened, await planModels(opened, files))
  const newModels = namesForMissing(opened, plan)
  const models = [...plan.kept, ...newModels.map(({ file: _, ...model }) => model)]
  await saveRuntime({ ...opened, models, damaged: plan.damaged, waiting: plan.waiting })
  if (opened.mode === 'drive' && !(await isDriveUp(opened))) {
    progress({ key: 'progress.startingVfs', message: '启动虚拟文件系统...', percent: 15, scope: 'vfs' })
    await stopDrive(opened.letter)
    await startDrive(opened).catch(async error => {
      if (opened.models.length === 0) await forgetRuntime(opened.letter)
      throw error
    })
  }
  const { runtime, refusedFiles } = await unpackModels(opened, plan, newModels, progress)
  const [assets] = await Promise.all([showProtectedAssets(runtime), saveRuntime(runtime)])
  const damaged = files
    .filter(file => Object.hasOwn(runtime.damaged, stemOf(file)))
    .map(describeDamaged)
    .map(model => ({ ...model, refusedFile: refusedFiles.get(model.path) ?? model.refusedFile }))
  // A model file that is in use may be intact: keep the runtime for the next preparation, which tries it again
  const mayHaveModels = runtime.models.length > 0 || damaged.some(({ refusedFile }) => refusedFile !== null)
  if (!mayHaveModels && assets.length === 0) {
    await releaseRuntime(runtime)
    if (damaged.length === 0) return nothingToShow
    throw damagedFailure(damaged, 'ALL_DAT_CORRUPTED')
  }
  progress({ key: 'progress.creatingSymlinks', message: '创建符号链接...', percent: 90, scope: 'vfs' })
  makeLinks(runtime)
  return { runtime, assets, damaged, lockedFile: plan.lockedFile }
}

interface NewModel extends UnpackedModel {
  readonly file: string
}

/** Chooses the folders of the missing models. They get no stamp yet, so that a half-unpacked model is never used. */
function namesForMissing(runtime: RuntimeRecord, { kept, missing }: ModelPlan): readonly NewModel[] {
  const newModels: NewModel[] = []
  for (const file of missing) {
    const name = stemOf(file)
    newModels.push({
      name,
      folder: freeFolderName(runtime, ownFileName(name), [...kept, ...newModels]),
      stamp: '',
      file,
    })
  }
  return newModels
}

/** Unpacks the new models. Skips those that can't be used now, and remembers the stamps of damaged model files. */
async function unpackModels(
  runtime: RuntimeRecord,
  plan: ModelPlan,
  newModels: readonly NewModel[],
  progress: PrepareRequest['progress'],
) {
  if (newModels.length > 0) await warnIfDisconnected()
  const models = [...plan.kept]
  const damaged = { ...plan.damaged }
  /** Files that the system refuses to read now, by the model file that needs them. */
  const refusedFiles = new Map<string, string>()
  for (const [index, { file, ...model }] of newModels.entries()) {
    const changes = loadIfReadable(model.name)
    if ('refusedFile' in changes) {
      refusedFiles.set(file, changes.refusedFile)
      damaged[model.name] = unreadable
      continue
    }
    const step: Step =
      changes.files.length > 0
        ? { key: 'progress.loadingFromCache', message: `从缓存加载 ${model.name}` }
        : { key: 'progress.decryptingDat', message: '解密DAT文件...' }
    const percent = 20 + Math.round((65 * index) / newModels.length)
    progress({ ...step, percent, scope: 'encrypted_model' })
    const paths = pathsOf(runtime, model)
    let stamp = unreadable
    try {
      stamp = await fileStamp(file)
      await unpackModel(file, paths, changes, runtime.plainTextures)
      models.push({ ...model, stamp })
    } catch (error) {
      removeModel(paths)
      damaged[model.name] = damageStampOf(error, file, stamp)
    }
  }
  return { runtime: { ...runtime, models, damaged, waiting: plan.waiting }, refusedFiles }
}

/**
 * Loads the user's changes to a model. If the system refuses, the model must wait: it would start as it was delivered,
 * and that state would replace the user's.
 */
function loadIfReadable(model: string): ModelChanges | { readonly refusedFile: string } {
  try {
    return loadChanges(model)
  } catch (error) {
    const { zh, en, ja } = reasonTextOf(error)
    warnUser({
      zh: `${model} 暂时无法启动：无法读取为它保存的修改。${zh}`,
      en: `${model} cannot start now, since your saved changes to it cannot be read. ${en}`,
      ja: `${model} は今は起動できません。保存済みの変更を読み取れないためです。${ja}`,
    })
    return { refusedFile: (error as NodeJS.ErrnoException).path ?? model }
  }
}

function oldModelsDetected(names: readonly string[]): ActionFailure {
  const text = {
    zh: '检测到旧版启动器留下的模型',
    en: 'Models of the previous launcher were found',
    ja: '以前のランチャーのモデルが見つかりました',
  }
  return failureWithCode('OLD_MODELS_DETECTED', text, { old_models: names })
}
