/*
 * Three folder commands that export a bundle, import one and install assets. Each first awaits
 * removeAbandoned and then checks args.record against a valibot schema, so a malformed record
 * throws before the real work begins. That work is done by imported functions on the installation
 * that folderCommand hands in.
 */
import * as v from 'valibot'
import { errorMembersOf } from '../../shared/text.ts'
import { type InstalledAsset, type InstalledAssets, installAssets, installRequest } from '../packages/install-assets.ts'
import { type ExportedBundle, exportBundle, exportRequest } from '../share/export-bundle.ts'
import { type ImportedBundle, importBundle, importRequest } from '../share/import-bundle.ts'
import type { SharedAsset } from '../share/install-shared.ts'
import { removeAbandoned } from '../unfinished.ts'
import { folderCommand } from './control-panel.ts'

export type { ExportedBundle, ImportedBundle, InstalledAsset, InstalledAssets, SharedAsset }

export const exportShare = folderCommand<ExportedBundle>(async (installation, { args, progress }) => {
  await removeAbandoned()
  const request = v.parse(exportRequest, args.record)
  return { success: true, ...(await exportBundle(request, installation, progress)) }
})

export const importShare = folderCommand<ImportedBundle>(async (installation, { args, progress }) => {
  await removeAbandoned()
  const request = v.parse(importRequest, args.record)
  const imported = await importBundle(request, installation, args.driveLetter, progress)
  return { success: true, ...imported }
})

export const installBundleAssets = folderCommand<InstalledAssets>(async (installation, { args }) => {
  await removeAbandoned()
  const { assets } = v.parse(installRequest, args.record)
  const installed = await installAssets(assets, installation, args.driveLetter)
  // The results of all assets stay in the answer even when one failed, and the first failure
  // supplies the error members. With an empty list nothing is found, which counts as success.
  const failure = installed.results.find(({ success }) => !success)
  if (!failure) return { success: true, ...installed }
  return { success: false, ...installed, ...errorMembersOf(failure) }
})
