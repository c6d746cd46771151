import path from 'node:path'
import * as v from 'valibot'
import { isInside } from '../../platform/files.ts'
import { backendStateFolder } from '../../platform/folders.ts'
import { flag, listOf, text } from '../../shared/outside-records.ts'
import type { Answer } from '../../shared/results.ts'
import { tooLarge } from '../archives/read-archive.ts'
import {
  type Imported,
  type InstallRules,
  installBackground,
  installEffect,
  installItem,
  installModelFile,
} from '../assets/install.ts'
import { installAudio } from '../assets/install-audio.ts'
import { addModel, renewModel } from '../assets/install-model.ts'
import { unlessInstalled } from '../assets/installed-before.ts'
import { stageFile, stageItems, stageModels, withStaging } from '../assets/staging.ts'
import { failedOne } from '../disk-faults.ts'
import { sha256Of } from '../large-files.ts'
import { storeFolder } from '../packages/location.ts'
import { requireWholePayload } from '../packages/whole-payload.ts'
import { removeAbandoned } from '../unfinished.ts'
import type { Failure } from '../vts/action.ts'
import { ActionFailure, failed, type Text } from '../vts/errors.ts'
import type { Installation } from '../vts/installation.ts'
import { folderCommand } from './control-panel.ts'

export interface ImportedAssets {
  /** Some came in and some did not. */
  readonly partialSuccess: boolean
  readonly importedCount: number
  readonly failedCount: number
  /** In the order in which they were asked for, those that failed among them. */
  readonly results: readonly ImportOutcome[]
  readonly failed: readonly ImportOutcome[]
  /** Those whose place a folder of the user's own has. */
  readonly skipped: readonly ImportOutcome[]
}

export type ImportOutcome = { readonly source_path: string } & Answer<Imported>

const importSource = v.pipe(
  v.union([
    v.pipe(
      v.string(),
      v.transform(file => ({ path: file })),
    ),
    v.looseObject({}),
  ]),
  v.object({
    path: v.string(),
    /** The name that the asset is to get; empty: its own. */
    target_name: text,
    /** For models: may replace what an earlier version of the same asset made. */
    overwrite: flag,
    rename_on_conflict: v.fallback(v.boolean(), true),
    collision_key: text,
  }),
)
const importRequest = v.object({ domain: text, source_paths: listOf(importSource) })
type ImportSource = v.InferOutput<typeof importSource>

/** Brings files from anywhere into VTube Studio's folders. */
export const importAssets = folderCommand(async (installation, { args }) => {
  const { domain, source_paths } = v.parse(importRequest, args.record)
  const bring = domains[domain]
  if (!bring) return { success: false, error: `Unsupported import domain: ${domain}` }
  await removeAbandoned()
  const outcomes: ImportOutcome[] = []
  for (const source of source_paths) {
    try {
      const install = () => withStaging(installation, staging => bring(source, staging, installation))
      const imported = isOfPackage(source)
        ? await unlessInstalled(source.path, { ...source, domain, folder: installation.folder }, async () => {
            await requireWholePayload(source.path)
            return install()
          })
        : await install()
      outcomes.push(...imported.map(asset => ({ source_path: source.path, success: true as const, ...asset })))
    } catch (error) {
      outcomes.push({ source_path: source.path, ...failedOne(error) })
    }
  }
  return summary(outcomes)
})

/** The same asset comes again with each use of a live preset. */
function isOfPackage({ collision_key, overwrite }: ImportSource): boolean {
  return collision_key !== '' || overwrite
}

type Bring = (source: ImportSource, staging: string, installation: Installation) => Promise<readonly Imported[]>

const domains: Readonly<Record<string, Bring | undefined>> = {
  models: bringModels,
  items: bringItems,
  backgrounds: async (source, staging, installation) => [
    await installBackground(await stageFile(source.path, staging), rulesOf(source), installation),
  ],
  effects: async (source, staging, installation) => [
    await installEffect(await stageFile(source.path, staging), rulesOf(source), installation),
  ],
  audio: ({ path: file }) =>
    withStaging({ assets: backendStateFolder() }, async staging => [
      await installAudio(await stageFile(file, staging), await sha256Of(file)),
    ]),
}

async function bringItems(source: ImportSource, staging: string, installation: Installation) {
  const items = await stageItems(source.path, staging)
  if (items.length === 0) throw nothingInside({ zh: '道具', en: 'item', ja: 'アイテム' })
  // VTube Studio would list them all, each time
  if (items.length > 2000) throw tooLarge()
  const results: Imported[] = []
  for (const item of items) {
    // a name for all of them would be none
    const rules = { ...rulesOf(source), targetName: items.length === 1 ? source.target_name : '' }
    results.push(await installItem(item, rules, installation))
  }
  return results
}

async function bringModels(source: ImportSource, staging: string, installation: Installation) {
  const { path: file, overwrite } = source
  if (/\.dat$/i.test(file))
    return [await installModelFile(await stageFile(file, staging), rulesOf(source), installation)]
  const models = await stageModels(file, staging)
  if (models.length === 0) throw nothingInside({ zh: ' Live2D 模型', en: 'Live2D model', ja: 'Live2D モデル' })
  const origin = { file: await assetNameOf(file), sha256: await sha256Of(file) }
  const install = overwrite ? renewModel : addModel
  const results: Imported[] = []
  for (const model of models) results.push(await install(model, origin, rulesOf(source), installation))
  return results
}

/** The file of a package has the same name in each of its versions, and shares it with none of another package. */
async function assetNameOf(file: string): Promise<string> {
  const store = await storeFolder()
  return isInside(store, file) ? path.relative(store, file).replaceAll('\\', '/') : path.basename(file)
}

function rulesOf({ target_name, rename_on_conflict, collision_key }: ImportSource): InstallRules {
  return { targetName: target_name, renameOnConflict: rename_on_conflict, collisionKey: collision_key }
}

function nothingInside(wanted: Text): ActionFailure {
  return new ActionFailure({
    zh: `压缩包中没有${wanted.zh}`,
    en: `The archive holds no ${wanted.en}`,
    ja: `アーカイブに${wanted.ja}がありません`,
  })
}

function summary(outcomes: readonly ImportOutcome[]): Answer<ImportedAssets> {
  const failures = outcomes.filter(outcome => !outcome.success)
  const skipped = outcomes.filter(outcome => outcome.success && outcome.isKept)
  const results = outcomes.filter(outcome => !skipped.includes(outcome))
  const importedCount = results.length - failures.length
  const counts = { importedCount, failedCount: failures.length, failed: failures, results, skipped }
  if (outcomes.length === 0)
    return failed(
      { zh: '没有可导入的文件', en: 'There is nothing to import', ja: 'インポートするものがありません' },
      counts,
    )
  if (failures.length === 0) return { success: true, partialSuccess: false, ...counts }
  const { error, error_en, error_ja } = failures[0] as Failure
  return { success: false, partialSuccess: importedCount > 0, error, error_en, error_ja, ...counts }
}
