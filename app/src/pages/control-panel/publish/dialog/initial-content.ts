import { filledText, recordOf, textOf, type UnknownRecord } from '../../../../../../shared/records.ts'
import { isNumeric } from '../../workflow/values.ts'
import type { WorkflowScript } from '../../workflow/workflow-records.ts'
import {
  livePresetWorkflowDisplayName,
  nextLivePresetPackageVersion,
  type PackageDefaults,
  packageIdFromTitle,
  uniqueLivePresetId,
} from '../ids/package-names.ts'
import { slug, slugOrNothing } from '../ids/slug.ts'
import type { PublishGroup } from '../layout.ts'
import type { PublishMeta } from '../storage/publish-meta.ts'

export type FormText =
  | 'title'
  | 'version'
  | 'authorNote'
  | 'folderName'
  | 'coverPath'
  | 'previewPath'
  | 'noteImagePath'
  | 'packageId'
  | 'authorName'

export const defaultAuthor = 'Tavrin官方'

/** Text that earlier versions wrote into every package with cameras. */
const formerNote = '该直播预设包含镜头步骤，首次使用时建议根据自己的模型重新绑定镜头。'

/** Returns the package's id as long as the creator hasn't typed another one. */
export function defaultPackageId(primary: WorkflowScript, account: PackageDefaults): string {
  return account.packageId || packageIdFromTitle(defaultTitle(primary, account))
}

function defaultTitle(primary: WorkflowScript, account: PackageDefaults): string {
  return account.title || livePresetWorkflowDisplayName(primary)
}

/** Returns the initial texts of the fields. */
export function initialTexts(
  primary: WorkflowScript,
  account: PackageDefaults,
  meta: PublishMeta,
): Record<FormText, string> {
  const global = recordOf(meta.global)
  const note = filledText(global.authorNote, meta.authorNote)
  return {
    title: textOf(meta.title) || defaultTitle(primary, account),
    version: nextLivePresetPackageVersion(meta.version),
    authorNote: note === formerNote ? '' : note,
    folderName: filledText(meta.folderName, recordOf(meta.folder).name),
    coverPath: textOf(global.coverPath),
    previewPath: textOf(global.previewPath),
    noteImagePath: textOf(global.noteImagePath),
    packageId: defaultPackageId(primary, account),
    authorName: textOf(meta.authorName) || defaultAuthor,
  }
}

/**
 * Returns the preset id for a workflow that is published alone. Avoids the ids of the other workflows in the dialog.
 */
export function initialPresetId(
  script: WorkflowScript,
  { presets, livePresetId, primaryScriptId }: PublishMeta,
  offered: readonly WorkflowScript[],
): string {
  const isSame = !primaryScriptId || primaryScriptId === script.id
  const { livePresetId: own, importedFromLivePresetId } = recordOf(script.meta)
  const publishedId = recordOf(presets[script.id]).livePresetId
  // Names in Japanese kana give an empty slug
  const name = slugOrNothing(livePresetWorkflowDisplayName(script))
  if (publishedId) return slug(publishedId)
  const wanted = filledText(isSame && livePresetId, own, importedFromLivePresetId, name, script.id)
  return uniqueLivePresetId(wanted, idsOfOthers(script, presets, offered))
}

/** Returns the ids that the other workflows in the dialog have, also those that the last version left out. */
export function idsOfOthers(
  script: WorkflowScript,
  presets: UnknownRecord,
  offered: readonly WorkflowScript[],
): Set<string> {
  const others = offered.filter(({ id }) => id !== script.id)
  return new Set(others.map(({ id }) => textOf(recordOf(presets[id]).livePresetId)))
}

/**
 * Sorts folders and presets as in the last published version. New ones follow in the order of the workflow list.
 */
export function initialGroups(groups: readonly PublishGroup[], { presets }: PublishMeta): readonly PublishGroup[] {
  const orderOf = ({ id }: WorkflowScript) => publishedOrder(presets[id]) ?? Number.POSITIVE_INFINITY
  // A number that the creator typed orders the preset within its folder, but not the folder
  const placeOf = (script: WorkflowScript) =>
    ownOrder(presets[script.id]) === null ? orderOf(script) : Number.POSITIVE_INFINITY
  const before = (one: number, other: number) => (one === other ? 0 : one - other)
  const placeOfGroup = ({ scripts }: PublishGroup) => Math.min(...scripts.map(placeOf))
  return groups
    .toSorted((one, other) => before(placeOfGroup(one), placeOfGroup(other)))
    .map(group => ({
      ...group,
      scripts: group.scripts.toSorted((one, other) => before(orderOf(one), orderOf(other))),
    }))
}

/** Returns the number that the creator typed for a published preset. Null if it had its place in the dialog. */
export function ownOrder(preset: unknown): number | null {
  return recordOf(preset).hasOwnOrder === true ? publishedOrder(preset) : null
}

function publishedOrder(preset: unknown): number | null {
  const { displayOrder } = recordOf(preset)
  return displayOrder !== undefined && displayOrder !== null && isNumeric(displayOrder) ? Number(displayOrder) : null
}
