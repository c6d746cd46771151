import { readEach } from '../../platform/read-each.ts'
import { reasonTextOf, stackOf, type Text } from '../failures.ts'
import { fileStamp, stemOf } from '../models/encrypted-models.ts'
import { warnUser } from '../notices.ts'
import { writeLog } from '../output.ts'
import { installationAt, runningProgram } from '../vts/installation.ts'
import { findDamage, unreadable } from './damaged-models.ts'
import { modelIDOf, pathsOf } from './projection.ts'
import type { RuntimeRecord, UnpackedModel } from './record.ts'
import { saveModelChanges, warnOfDiscarded } from './release.ts'
import { findLockedFile, isUnpacked, isUsable, removeModel } from './unpacked-model.ts'
import { modelOnStage } from './vts-stage.ts'

/** What a preparation does with the models of a runtime. */
export interface ModelPlan {
  readonly kept: readonly UnpackedModel[]
  /** Model files that have yet to be unpacked. */
  readonly missing: readonly string[]
  readonly damaged: RuntimeRecord['damaged']
  /** Names of models on stage, which keep their earlier version. */
  readonly waiting: readonly string[]
  readonly lockedFile: string | null
}

/** Decides which models to unpack again. Keeps a model as it is when its unpacked files can't be read. */
export async function planModels(runtime: RuntimeRecord, files: readonly string[]): Promise<ModelPlan> {
  let onStage: Promise<string | null> | undefined
  const isShown = async (model: UnpackedModel) => {
    onStage ??= modelOnStage(runtime)
    const modelID = await onStage
    return modelID === null || (modelID !== '' && modelID === (await modelIDOf(runtime, model)))
  }
  const { found, refused } = await readEach(files, file => planModel(runtime, file, isShown))
  for (const { element, error } of refused) writeLog(`${stemOf(element)} stays as it is: ${stackOf(error)}`)
  const unreadableModels = runtime.models.filter(({ name }) => refused.some(({ element }) => stemOf(element) === name))
  const damaged = found.flatMap(({ file, damageStamp }) => (damageStamp === null ? [] : [[stemOf(file), damageStamp]]))
  return {
    kept: [
      ...(await modelsWithoutFile(runtime, files)),
      ...found.flatMap(({ unpacked, isKept }) => (unpacked && isKept ? [unpacked] : [])),
      ...unreadableModels,
    ],
    missing: found.filter(({ isKept, damageStamp }) => !isKept && damageStamp === null).map(({ file }) => file),
    damaged: Object.fromEntries(damaged),
    waiting: found.flatMap(({ file, isOnStage }) => (isOnStage ? [stemOf(file)] : [])),
    lockedFile: found.find(({ lockedFile }) => lockedFile !== null)?.lockedFile ?? null,
  }
}

/**
 * Decides whether to unpack one model again: its model file has changed, or its unpacked configuration is damaged. Keeps
 * the model if its model file is damaged, if its unpacked files are in use, or if VTube Studio shows it: the settings
 * that VTube Studio saves when the model leaves the stage would replace those of the new version.
 */
async function planModel(runtime: RuntimeRecord, file: string, isShown: (model: UnpackedModel) => Promise<boolean>) {
  const name = stemOf(file)
  const stamp = await fileStamp(file).catch(() => null)
  const unpacked = runtime.models.find(model => model.name === name && isUnpacked(pathsOf(runtime, model)))
  const isWhole = unpacked !== undefined && (await isUsable(pathsOf(runtime, unpacked)))
  if (isWhole && unpacked.stamp === stamp) {
    return { file, unpacked, isKept: true, isOnStage: false, damageStamp: null, lockedFile: null }
  }
  const lockedFile = unpacked ? findLockedFile(pathsOf(runtime, unpacked)) : null
  let damageStamp = stamp === null ? unreadable : runtime.damaged[name] === stamp ? stamp : null
  if (unpacked && stamp !== null) damageStamp ??= findDamage(file, stamp)
  const isOnStage = isWhole && lockedFile === null && damageStamp === null && (await isShown(unpacked))
  const isKept = unpacked !== undefined && (isOnStage || lockedFile !== null || damageStamp !== null)
  return { file, unpacked, isKept, isOnStage, damageStamp, lockedFile }
}

/**
 * Returns unpacked models whose model file was deleted. While VTube Studio runs they are kept, since it may show them.
 */
async function modelsWithoutFile(runtime: RuntimeRecord, files: readonly string[]): Promise<UnpackedModel[]> {
  const names = files.map(stemOf)
  const found = runtime.models.filter(({ name, stamp }) => !names.includes(name) && stamp !== '')
  const isRunning = found.length > 0 && (await runningProgram(installationAt(runtime.vtsFolder))) !== null
  return isRunning ? found : []
}

/** Saves the changes to the models that aren't kept, and removes these models. Keeps those for which this fails. */
export async function removeOutdated(runtime: RuntimeRecord, plan: ModelPlan): Promise<ModelPlan> {
  const outdated = runtime.models.filter(model => !plan.kept.includes(model))
  const { refused } = await readEach(outdated, async model => {
    if ((await saveModelChanges(runtime, model)) === 'unusable') warnOfDiscarded([model.name])
    removeModel(pathsOf(runtime, model))
  })
  for (const { element, error } of refused) warnUser(staysOutdated(element.name, reasonTextOf(error)))
  const stillThere = refused.map(({ element }) => element)
  const isGone = (file: string) => stillThere.every(({ name }) => name !== stemOf(file))
  return { ...plan, kept: [...plan.kept, ...stillThere], missing: plan.missing.filter(isGone) }
}

function staysOutdated(model: string, { zh, en, ja }: Text): Text {
  return {
    zh: `${model} 暂时无法更新，仍使用之前的版本。${zh}`,
    en: `${model} cannot be updated now and stays as it was. ${en}`,
    ja: `${model} は今は更新できないため、以前のままです。${ja}`,
  }
}
