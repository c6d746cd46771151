import { randomBytes } from 'node:crypto'
import { mkdir, readdir, rm, stat } from 'node:fs/promises'
import path from 'node:path'
import { isRecord, textOf, type UnknownRecord } from '../../shared/records.ts'
import { errorText } from '../../shared/results.ts'
import { failed, failureOf } from '../vts/errors.ts'
import { folderCommand } from './control-panel.ts'
import { type Imported, type ImportSource, importers } from './control-panel-importers.ts'

type Outcome = { readonly source_path: string } & (
  | ({ readonly success: true } & Imported)
  | { readonly success: false; readonly error: string }
)

/** Brings files from anywhere into VTube Studio's folders. */
export const importAssets = folderCommand(async (installation, { args, log }) => {
  const { domain, source_paths } = args.record
  const importer = importers.get(textOf(domain))
  if (!importer) return { success: false, error: `Unsupported import domain: ${textOf(domain)}` }
  const sources = Array.isArray(source_paths) ? source_paths.map(sourceOf) : []
  const outcomes: Outcome[] = []
  await removeLeftovers(installation.assets).catch(error => log(errorText(error)))
  for (const source of sources) {
    // On the same disk, so that each asset appears in its folder whole or not at all.
    const staging = path.join(installation.assets, `.import_${randomBytes(6).toString('hex')}`)
    try {
      await mkdir(staging, { recursive: true })
      const imported = await importer(source, staging, installation)
      outcomes.push(...imported.map(asset => ({ source_path: source.path, success: true as const, ...asset })))
    } catch (error) {
      outcomes.push({ source_path: source.path, success: false, error: failureOf(error)?.error ?? errorText(error) })
    } finally {
      await rm(staging, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 })
    }
  }
  return summary(outcomes)
})

/** An import that was ended in the middle may have left gigabytes. What it was just replacing is the user's. */
async function removeLeftovers(assets: string): Promise<void> {
  const names = (await readdir(assets)).filter(name => /^\.import_[0-9a-f]{12}$/.test(name))
  for (const staging of names.map(name => path.join(assets, name))) {
    const isOld = Date.now() - (await stat(staging)).mtimeMs > 60 * 60_000
    const holdsReplaced = (await readdir(staging)).some(name => name.endsWith('.replaced'))
    if (isOld && !holdsReplaced) await rm(staging, { recursive: true, force: true })
  }
}

function summary(outcomes: readonly Outcome[]) {
  const failures = outcomes.filter(outcome => !outcome.success)
  const skipped = outcomes.filter(outcome => outcome.success && outcome.isKept)
  const results = outcomes.filter(outcome => !skipped.includes(outcome))
  const importedCount = results.length - failures.length
  const counts = { importedCount, failedCount: failures.length, failed: failures, results, skipped }
  if (outcomes.length === 0) return failed({ zh: '没有可导入的文件', en: 'There is nothing to import' }, counts)
  if (failures.length === 0) return { success: true, partialSuccess: false, ...counts }
  return { success: false, partialSuccess: importedCount > 0, error: failures[0]?.error, ...counts }
}

function sourceOf(entry: unknown): ImportSource {
  const record: UnknownRecord = isRecord(entry) ? entry : { path: entry }
  return {
    path: textOf(record.path),
    targetName: textOf(record.target_name),
    overwrite: record.overwrite === true,
    renameOnConflict: record.rename_on_conflict !== false,
    collisionKey: textOf(record.collision_key),
  }
}
