import { recordOf, textOf } from '../../../../../../shared/records.ts'
import { filledText, isNumeric } from '../../workflow/values.ts'
import type { WorkflowScript } from '../../workflow/workflow-records.ts'
import {
  livePresetWorkflowDisplayName,
  nextLivePresetPackageVersion,
  type PackageDefaults,
  packageIdFromTitle,
  uniqueLivePresetId,
} from '../ids/package-names.ts'
import { slug, slugOrNothing } from '../ids/texts.ts'
import type { PublishGroup } from '../layout.ts'
import type { PublishMeta } from '../memory/publish-meta.ts'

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

export const usualAuthor = 'Tavrin官方'

/** Earlier versions have written it into every package with cameras. */
const formerNote = '该直播预设包含镜头步骤，首次使用时建议根据自己的模型重新绑定镜头。'

/** Under which the package is known as long as nobody types anything else. */
export function defaultPackageId(primary: WorkflowScript, account: PackageDefaults): string {
  return account.packageId || packageIdFromTitle(defaultTitle(primary, account))
}

function defaultTitle(primary: WorkflowScript, account: PackageDefaults): string {
  return account.title || livePresetWorkflowDisplayName(primary)
}

/** What the fields say at first. */
export function openingTexts(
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
    authorName: textOf(meta.authorName) || usualAuthor,
  }
}

/** For a workflow that is published alone. What another of the offered ones is known by is no proposal. */
export function openingPresetId(
  script: WorkflowScript,
  { presets, livePresetId, primaryScriptId }: PublishMeta,
  offered: readonly WorkflowScript[],
): string {
  const isSame = !primaryScriptId || primaryScriptId === script.id
  const { livePresetId: own, importedFromLivePresetId } = recordOf(script.meta)
  const remembered = recordOf(presets[script.id]).livePresetId
  // Nothing is left of a name in kana
  const name = slugOrNothing(livePresetWorkflowDisplayName(script))
  if (remembered) return slug(remembered)
  const others = offered
    .filter(({ id }) => id !== script.id)
    .map(({ id }) => textOf(recordOf(presets[id]).livePresetId))
  const wanted = filledText(isSame && livePresetId, own, importedFromLivePresetId, name, script.id)
  return uniqueLivePresetId(wanted, new Set(others))
}

/** Presets stand as streamers see them already; new ones follow in the order of the workflow list. */
export function openingGroups(groups: readonly PublishGroup[], { presets }: PublishMeta): readonly PublishGroup[] {
  const orderOf = ({ id }: WorkflowScript) => rememberedOrder(presets[id]) ?? Number.POSITIVE_INFINITY
  const before = (one: number, other: number) => (one === other ? 0 : one - other)
  return groups.map(group => ({
    ...group,
    scripts: group.scripts.toSorted((one, other) => before(orderOf(one), orderOf(other))),
  }))
}

export function rememberedOrder(preset: unknown): number | null {
  const { displayOrder } = recordOf(preset)
  return displayOrder !== undefined && displayOrder !== null && isNumeric(displayOrder) ? Number(displayOrder) : null
}
