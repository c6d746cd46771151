/*
 * Offers the live-preset package store as commands. Each one checks its arguments with a valibot
 * schema where it takes any, hands the work to the functions under `packages`, and wraps the
 * result in an answer with `success: true`. `storeCommand` surrounds them all, so cleaning up
 * temporary folders comes before the actual work. `syncRemote` is the only one with a longer path
 * of its own: it compares a catalog with the stored packages and downloads the difference.
 */
import * as v from 'valibot'
import { remotePackageNeedsUpdate } from '../../shared/live-preset-updates.ts'
import { flag, listOf, text } from '../../shared/outside-records.ts'
import { type Answer, errorText } from '../../shared/results.ts'
import type { Command, CommandContext } from '../command.ts'
import { type Catalogue, catalogEntry, catalogRequest, readCatalog } from '../packages/catalog.ts'
import { type ExportedPackage, exportPackage, exportRequest } from '../packages/export.ts'
import { importPackage } from '../packages/install.ts'
import { describeStorage, type StoragePlace } from '../packages/location.ts'
import { clearEarlierStores, moveStore } from '../packages/move.ts'
import {
  type CheckedPackage,
  checkPackages,
  listPresets,
  type PresetList,
  type PresetWorkflow,
  presetRequest,
  readPresetWorkflow,
} from '../packages/presets.ts'
import { clearStore, downloadPackage, downloadRequest, prunePackages } from '../packages/remote.ts'
import type { StoredPackage } from '../packages/store.ts'
import { removeAbandoned } from '../unfinished.ts'
import { panelCommand } from './control-panel.ts'

export type { Catalogue, ExportedPackage, PresetList, PresetWorkflow, StoragePlace, StoredPackage }

/**
 * The answer to both a local import and a single download, so callers can treat the two alike.
 */
export interface InstalledPackage {
  readonly package: StoredPackage
}

export interface PackageList {
  readonly packages: readonly CheckedPackage[]
}

export interface ClearedPackages {
  readonly clearedCount: number
}

export type PresetDetail = Pick<PresetWorkflow, 'livePreset'>

export interface PrunedPackages {
  readonly prunedCount: number
  readonly pruned: readonly StoredPackage[]
}

/**
 * Every enabled offer of the catalog ends up in exactly one of the three lists. Disabled offers
 * appear in none.
 */
export interface SyncedPackages {
  readonly downloaded: readonly StoredPackage[]
  readonly skipped: readonly { readonly packageId: string }[]
  readonly failed: readonly { readonly packageId: string; readonly error: string }[]
}

export const importPackageFile = storeCommand<InstalledPackage>(async ({ args }) => {
  const { packagePath, keepsNewer } = v.parse(v.object({ packagePath: v.string(), keepsNewer: flag }), args.record)
  return { success: true, package: await importPackage(packagePath, keepsNewer) }
})

export const exportPackageFile = storeCommand<ExportedPackage>(async ({ args, progress }) => ({
  success: true,
  ...(await exportPackage(v.parse(exportRequest, args.record), progress)),
}))

export const listPackages = storeCommand<PackageList>(async ({ log }) => {
  // Has to finish before the packages are checked, as `livePresetList` also does before it lists
  // presets.
  await clearEarlierStores()
  return { success: true, packages: await checkPackages(log) }
})

export const clearPackages = storeCommand<ClearedPackages>(async () => ({
  success: true,
  clearedCount: await clearStore(),
}))

export const storageInfo = storeCommand<StoragePlace>(async () => ({ success: true, ...(await describeStorage()) }))

export const setStorage = storeCommand<StoragePlace>(async ({ args }) => {
  // The place is described only after the move has ended, so the answer gives the new location. If
  // the move fails, no answer with a location is returned.
  await moveStore(v.parse(v.object({ storageRoot: v.string() }), args.record).storageRoot)
  return { success: true, ...(await describeStorage()) }
})

export const remoteCatalogue = storeCommand<Catalogue>(async ({ args, log }) => ({
  success: true,
  ...(await readCatalog(v.parse(catalogRequest, args.record), log)),
}))

export const prune = storeCommand<PrunedPackages>(async ({ args }) => {
  const { packages, edition } = v.parse(v.object({ packages: listOf(catalogEntry), edition: text }), args.record)
  const pruned = await prunePackages(packages, edition)
  return { success: true, prunedCount: pruned.length, pruned }
})

export const downloadRemotePackage = storeCommand<InstalledPackage>(async ({ args, progress }) => {
  // `package` is a reserved word in modules and can't name a variable, hence `offer`. What remains
  // of the request goes on as the download's options.
  const { package: offer, ...request } = v.parse(downloadRequest, args.record)
  return { success: true, package: await downloadPackage(offer, request, progress) }
})

/** Downloads all packages of a published catalog that this computer lacks or has in an older version. */
export const syncRemote = storeCommand<SyncedPackages>(async ({ args, progress, log }) => {
  // The loose object keeps members it does not name, so that `request` can carry further catalog
  // options into `catalogRequest`; a strict selection would lose them. `edition` is taken out here
  // and goes to the downloads instead.
  const { url, edition, ...request } = v.parse(v.looseObject({ url: text, edition: text }), args.record)
  const catalogue = await readCatalog(v.parse(catalogRequest, { catalogUrl: url, ...request }), log)
  const offers = catalogue.packages.filter(({ enabled }) => enabled)
  // Damaged packages are left out, so an offer is judged as if that copy were not stored. This way
  // a damaged package can be fetched again even when its version is current.
  const intact = (await checkPackages(log)).filter(({ isDamaged }) => !isDamaged)
  const wanted = offers.filter(offer => remotePackageNeedsUpdate(offer, intact))
  // `includes` compares by identity, which works because `wanted` holds the very objects from
  // `offers`.
  const skipped = offers.filter(offer => !wanted.includes(offer))
  const downloaded: StoredPackage[] = []
  const failed: SyncedPackages['failed'][number][] = []
  // Downloads run one after another, and a failed one is noted without stopping the rest. With
  // five packages in the catalog, one of them disabled and three of the others wanted, a single
  // failure gives two downloaded, one skipped and one failed.
  for (const offer of wanted) {
    await downloadPackage(offer, { timeout: 600, edition }, progress).then(
      stored => downloaded.push(stored),
      error => failed.push({ packageId: offer.packageId, error: errorText(error) }),
    )
  }
  // `success` stays true even if every download failed. Callers have to look at `failed`.
  return { success: true, downloaded, skipped: skipped.map(({ packageId }) => ({ packageId })), failed }
})

export const livePresetList = storeCommand<PresetList>(async ({ log }) => {
  await clearEarlierStores()
  return { success: true, ...(await listPresets(log)) }
})

export const livePresetWorkflow = storeCommand<PresetWorkflow>(async ({ args, log }) => {
  return { success: true, ...(await readPresetWorkflow(v.parse(presetRequest, args.record), log)) }
})

export const livePresetDetail = storeCommand<PresetDetail>(async ({ args, log }) => {
  // Reads the same workflow as `livePresetWorkflow`, with the same arguments, but passes on only
  // the preset itself.
  const { livePreset } = await readPresetWorkflow(v.parse(presetRequest, args.record), log)
  return { success: true, livePreset }
})

/** Turns a function into a command on the live-preset packages. Deletes abandoned temporary folders first. */
function storeCommand<Members extends object>(run: (context: CommandContext) => Promise<Answer<Members>>): Command {
  return panelCommand(async context => {
    // Awaited before `run`, so the cleanup never overlaps with temporary folders that this command
    // creates. If it throws, the command does not start.
    await removeAbandoned()
    return run(context)
  })
}
