/*
 * Imports a list of source files into one domain of an installation. `importAssets` validates the
 * request, looks up the domain's importer and handles the sources one after another, each with a
 * staging folder from which the importer installs. An error stays with its source: it becomes a
 * failed outcome and the next source is still tried. `summary` then turns the outcomes into one
 * answer with counts and lists.
 */
import path from 'node:path'
import * as v from 'valibot'
import { isInside } from '../../platform/files.ts'
import { backendStateFolder } from '../../platform/folders.ts'
import { flag, listOf, text } from '../../shared/outside-records.ts'
import type { Answer } from '../../shared/results.ts'
import { errorMembersOf } from '../../shared/text.ts'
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
import { unlessInstalled } from '../assets/install-cache.ts'
import { addModel, renewModel } from '../assets/install-model.ts'
import { stageFile, stageItems, stageModels, withStaging } from '../assets/staging.ts'
import { ActionFailure, anyFailureOf, failed, type Text } from '../failures.ts'
import { sha256Of } from '../large-files.ts'
import { storeFolder } from '../packages/location.ts'
import { requireIntactPayload } from '../packages/require-intact-payload.ts'
import { removeAbandoned } from '../unfinished.ts'
import type { Installation } from '../vts/installation.ts'
import { folderCommand } from './control-panel.ts'

export interface ImportedAssets {
  /** True when some assets were imported and others failed. */
  readonly partialSuccess: boolean
  /**
   * Kept folders don't count as imported: of five outcomes with one failed and one kept, three are
   * imported.
   */
  readonly importedCount: number
  readonly failedCount: number
  /** One result for each requested asset, in the order of the request. */
  readonly results: readonly ImportOutcome[]
  readonly failed: readonly ImportOutcome[]
  /** Assets not imported because the user already has a folder of that name. */
  readonly skipped: readonly ImportOutcome[]
}

/**
 * The members of the answer lie beside `source_path`, not in an object of their own. A source that
 * holds several assets gives several outcomes with the same path.
 */
export type ImportOutcome = { readonly source_path: string } & Answer<Imported>

/**
 * A source may be a plain string or an object. A string is first turned into an object with only a
 * path, so both forms pass through the same second step, which fills in the other members and
 * drops unknown ones. `rename_on_conflict` becomes true when it is missing or not a boolean.
 */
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
    /** New name of the asset; empty to keep its name. */
    target_name: text,
    /** For models: replaces the folder that an earlier version of the same asset created. */
    overwrite: flag,
    rename_on_conflict: v.fallback(v.boolean(), true),
    collision_key: text,
  }),
)
const importRequest = v.object({ domain: text, source_paths: listOf(importSource) })
/**
 * `unchanged` isn't part of the request; `importAssets` adds it for assets of packages.
 */
type ImportSource = v.InferOutput<typeof importSource> & Pick<InstallRules, 'unchanged'>

/** Copies files from any folder into VTube Studio's folders. */
export const importAssets = folderCommand(async (installation, { args }) => {
  const { domain, source_paths } = v.parse(importRequest, args.record)
  const importAsset = domains[domain]
  if (!importAsset) return { success: false, error: `Unsupported import domain: ${domain}` }
  await removeAbandoned()
  const outcomes: ImportOutcome[] = []
  // The sources run in sequence, so each one meets what the sources before it have installed.
  for (const source of source_paths) {
    try {
      // Each call gets a staging folder of its own, so files of one source can't mix with those of
      // another.
      const install = (from: ImportSource) =>
        withStaging(installation, staging => importAsset(from, staging, installation))
      // For a package's asset, the check of the payload and the installation both sit in the
      // callback, so they happen only if `unlessInstalled` calls it. Other sources are installed
      // each time.
      const imported = isOfPackage(source)
        ? await unlessInstalled(source.path, { ...source, domain, folder: installation.folder }, async unchanged => {
            await requireIntactPayload(source.path)
            return install({ ...source, unchanged })
          })
        : await install(source)
      // One source can give many assets: an archive with three items adds three outcomes.
      outcomes.push(...imported.map(asset => ({ source_path: source.path, success: true as const, ...asset })))
    } catch (error) {
      // Catching the error inside the loop lets the remaining sources be imported.
      outcomes.push({ source_path: source.path, ...anyFailureOf(error) })
    }
  }
  return summary(outcomes)
})

/** True for an asset of a live preset, which is imported again each time the preset is used. */
function isOfPackage({ collision_key, overwrite }: ImportSource): boolean {
  return collision_key !== '' || overwrite
}

type ImportAsset = (source: ImportSource, staging: string, installation: Installation) => Promise<readonly Imported[]>

const domains: Readonly<Record<string, ImportAsset | undefined>> = {
  models: importModels,
  items: importItems,
  backgrounds: async (source, staging, installation) => [
    await installBackground(await stageFile(source.path, staging), rulesOf(source), installation),
  ],
  effects: async (source, staging, installation) => [
    await installEffect(await stageFile(source.path, staging), rulesOf(source), installation),
  ],
  // Audio doesn't use the staging folder or the installation it is given. It is staged under the
  // backend's state folder, and the digest is taken from the source file, not from the staged
  // copy.
  audio: ({ path: file }) =>
    withStaging({ assets: backendStateFolder() }, async staging => [
      await installAudio(await stageFile(file, staging), await sha256Of(file)),
    ]),
}

async function importItems(source: ImportSource, staging: string, installation: Installation) {
  const items = await stageItems(source.path, staging)
  // An archive without items must fail here, since an empty list would leave no outcome for this
  // source at all.
  if (items.length === 0) throw nothingToImport({ zh: '挂件', en: 'item', ja: 'アイテム' })
  // VTube Studio lists all items at each request, so thousands would slow it down
  if (items.length > 2000) throw tooLarge()
  const results: Imported[] = []
  for (const item of items) {
    // One target name can't serve several items
    const rules = { ...rulesOf(source), targetName: items.length === 1 ? source.target_name : '' }
    // Items are installed one at a time, so two of the same name in one archive meet each other as
    // an ordinary conflict.
    results.push(await installItem(item, rules, installation))
  }
  return results
}

async function importModels(source: ImportSource, staging: string, installation: Installation) {
  const { path: file, overwrite } = source
  // A ".dat" file is installed by itself as a model file. It isn't unpacked, and neither
  // `overwrite` nor an origin plays a part.
  if (/\.dat$/i.test(file))
    return [await installModelFile(await stageFile(file, staging), rulesOf(source), installation)]
  const models = await stageModels(file, staging)
  if (models.length === 0) throw nothingToImport({ zh: ' Live2D 模型', en: 'Live2D model', ja: 'Live2D モデル' })
  // The origin describes the source file, not the single model, so all models of one archive share
  // it.
  const origin = { file: await assetNameOf(file), sha256: await sha256Of(file) }
  // Only `overwrite` decides between the two: without it, `addModel` is used even if the same file
  // was imported before.
  const install = overwrite ? renewModel : addModel
  const results: Imported[] = []
  for (const model of models) results.push(await install(model, origin, rulesOf(source), installation))
  return results
}

/**
 * Returns a name that identifies a package's file in all versions of the package, and differs from the files of other
 * packages.
 */
async function assetNameOf(file: string): Promise<string> {
  const store = await storeFolder()
  // A file in the store is named by its path relative to the store, with forward slashes:
  // "a\b.zip" becomes "a/b.zip". A file elsewhere has only its base name, so two such files of the
  // same name in different folders aren't told apart.
  return isInside(store, file) ? path.relative(store, file).replaceAll('\\', '/') : path.basename(file)
}

function rulesOf({ target_name, rename_on_conflict, collision_key, unchanged }: ImportSource): InstallRules {
  const rules = { targetName: target_name, renameOnConflict: rename_on_conflict, collisionKey: collision_key }
  // `unchanged` is left out entirely when there is none, instead of being present as undefined.
  return { ...rules, ...(unchanged && { unchanged }) }
}

function nothingToImport(wanted: Text): ActionFailure {
  // The Chinese text joins the wanted name without a space, so a name that begins with Latin
  // letters brings its own leading space.
  return new ActionFailure({
    zh: `压缩包中没有${wanted.zh}`,
    en: `The archive holds no ${wanted.en}`,
    ja: `アーカイブに${wanted.ja}がありません`,
  })
}

function summary(outcomes: readonly ImportOutcome[]): Answer<ImportedAssets> {
  const failures = outcomes.filter(outcome => !outcome.success)
  // A kept folder is a successful outcome. It is moved from `results` to `skipped`, so a request
  // whose assets were all kept succeeds with an imported count of 0.
  const skipped = outcomes.filter(outcome => outcome.success && outcome.isKept)
  const results = outcomes.filter(outcome => !skipped.includes(outcome))
  const importedCount = results.length - failures.length
  const counts = { importedCount, failedCount: failures.length, failed: failures, results, skipped }
  // An empty request is a failure, but still carries the counts and empty lists, so the caller can
  // read the same members.
  if (outcomes.length === 0)
    return failed(
      { zh: '没有可导入的文件', en: 'There is nothing to import', ja: 'インポートするものがありません' },
      counts,
    )
  const [failure] = failures
  if (!failure) return { success: true, partialSuccess: false, ...counts }
  // One failure makes the whole answer a failure, with the error of the first failed outcome;
  // `partialSuccess` tells whether anything was imported nevertheless. The counts are spread last,
  // so members of the error can't replace them.
  return { success: false, partialSuccess: importedCount > 0, ...errorMembersOf(failure), ...counts }
}
