/*
 * Redirects a preset's settings from the original names of its files to the names they got at
 * installation. The first exported function derives the renames from the install records, and the
 * second applies them to one config at a time. Names are compared through their spellings, so a
 * name with and without its file extension can match the same rename.
 */
import { firstFilledText, recordOf, type UnknownRecord } from '../../../../../shared/records.ts'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { plainCopy } from '../../../services/stored-record.ts'
import { dependenciesOf } from '../dependencies.ts'
import type { InstalledAssets } from '../install/install-records.ts'
import { findInstalledAssetRecord } from '../install/installed-assets.ts'
import { spellingsOf, workflowDependencyOldIds } from '../rewriting/old-ids.ts'

/** An installed asset that got another name, since the user has a file of their own with the original name. */
interface Rename {
  readonly domain: string
  readonly newId: string
  readonly newName: string
  readonly oldIds: ReadonlySet<string>
}

/**
 * Looks up each dependency's install record and keeps those marked as renamed. Id and name stand
 * in for each other when one is blank, and a record with neither gives no rename.
 */
export function collisionRenamedDependencyRefs(
  preset: LivePresetSummary,
  installed: InstalledAssets,
): readonly Rename[] {
  return dependenciesOf(preset).flatMap(dependency => {
    const record = findInstalledAssetRecord(dependency, installed)
    if (record?.collisionRenamed !== true) return []
    const { domain } = dependency.asset
    const id = firstFilledText(record.installedResourceId)
    const newName = firstFilledText(record.runtimeName, record.installedRuntimeName, id)
    const newId = id || newName
    const oldIds = workflowDependencyOldIds(dependency, record)
    return domain && newId ? [{ domain, newId, newName, oldIds }] : []
  })
}

/** Replaces the original names of renamed assets, so that a preset's settings never change the user's own file. */
export function rewriteLivePresetResourceConfigReferences(
  config: UnknownRecord,
  renames: readonly Rename[],
): UnknownRecord {
  // The same name may be used in two domains, so a renamed item must not affect a background.
  const own = renames.filter(({ domain }) => domain === config.domain)
  if (own.length === 0) return config
  // The config and its data are copied before the changes below, since the given config belongs to
  // the preset and is used again on the next call.
  const renamed = { ...config, data: plainCopy(recordOf(config.data)) }
  const { id, fileName, data } = renamed as UnknownRecord & { data: UnknownRecord }
  // The name may stand in any of four places. The first one that matches decides the rename for
  // the whole config.
  const direct = [id, fileName, data.id, data.fileName].map(name => renameOf(name, own)).find(Boolean)
  if (direct) renameConfig(renamed, data, direct)
  // A folder of backgrounds can have its list of members on the config, in its data or in
  // `data.folder`. With a rename from `stage.png` to `stage_x.png`, the members `stage` and
  // `user_background` become `stage_x` and `user_background`.
  if (config.domain === 'backgrounds') {
    for (const holder of [renamed, data, recordOf(data.folder)]) renameMembers(holder, own)
  }
  return renamed
}

function renameOf(value: unknown, renames: readonly Rename[]): Rename | undefined {
  const spellings = spellingsOf(value)
  return renames.find(({ oldIds }) => spellings.some(spelling => oldIds.has(spelling)))
}

function renameConfig(config: UnknownRecord, data: UnknownRecord, { newId, newName }: Rename): void {
  config.id = newId
  // Items always get a file name, other domains only if they had one.
  if (config.fileName || config.domain === 'items') config.fileName = newName
  // Members that the data lacks are not added.
  if ('id' in data) data.id = newId
  if ('fileName' in data) data.fileName = newName
}

function renameMembers(holder: UnknownRecord, renames: readonly Rename[]): void {
  if (!Array.isArray(holder.members)) return
  // A member without a rename stays, as it may be the user's own background.
  holder.members = holder.members.map(member => renameOf(member, renames)?.newId ?? member)
}
