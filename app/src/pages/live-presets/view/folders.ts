import { firstFilledText, isRecord, recordOf, type UnknownRecord } from '../../../../../shared/records.ts'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'

export interface PresetFolder {
  readonly id: string
  readonly name: string
  /** Null when the package gives it no place among the others. */
  readonly order: number | null
}

/** Packages name the folder in several ways. Both texts are empty for a preset without one. */
export function presetFolder(preset: LivePresetSummary): PresetFolder {
  const meta = recordOf(preset.meta)
  const { folder, category, folderName, folderId } = preset
  const source = [folder, category, meta.folder, meta.category, folderName, folderId].find(isNamed)
  const record = recordOf(source)
  const order = numberFrom(preset.folderOrder, meta.folderOrder, record.order)
  const place = order !== null && order >= 0 ? order : null
  if (!isRecord(source)) return { id: firstFilledText(source), name: firstFilledText(source), order: place }
  return {
    id: firstFilledText(record.id, record.folderId, folderId, meta.folderId),
    name: firstFilledText(record.name, record.folderName, folderName, meta.folderName),
    order: place,
  }
}

/** What the filter knows the folder by. */
export function folderKeyOf(preset: LivePresetSummary): string {
  const { id, name } = presetFolder(preset)
  return id || name
}

export interface FolderChoice {
  readonly key: string
  readonly name: string
}

/** In the order that the packages wish, then in that of the presets. */
export function folderChoices(presets: readonly LivePresetSummary[]): readonly FolderChoice[] {
  const folders = new Map<string, { readonly name: string; readonly order: number }>()
  for (const preset of presets) {
    const { id, name, order } = presetFolder(preset)
    const key = id || name
    if (key === '') continue
    const known = folders.get(key)
    const place = Math.min(known?.order ?? Number.POSITIVE_INFINITY, order ?? Number.POSITIVE_INFINITY)
    folders.set(key, { name: known?.name ?? (name || key), order: place })
  }
  return [...folders]
    .sort(([, one], [, other]) => (one.order === other.order ? 0 : one.order - other.order))
    .map(([key, { name }]) => ({ key, name }))
}

export const allFolders = 'all'

/** The presets of a folder, in the order in which they are shown. */
export function filteredLivePresets(
  presets: readonly LivePresetSummary[],
  folder: string,
): readonly LivePresetSummary[] {
  return presets
    .filter(preset => folder === allFolders || folderKeyOf(preset) === folder)
    .map(preset => ({ preset, rank: rankOf(preset) }))
    .sort((one, other) => one.rank - other.rank)
    .map(({ preset }) => preset)
}

function rankOf({ displayOrder, order, meta }: UnknownRecord): number {
  return numberFrom(displayOrder, order, recordOf(meta).displayOrder) ?? Number.MAX_SAFE_INTEGER
}

/** The first value that is given counts, even when it is no number. */
function numberFrom(...values: readonly unknown[]): number | null {
  const given = values.find(value => value !== undefined && value !== null && value !== '')
  const number = given === undefined ? Number.NaN : Number(given)
  return Number.isFinite(number) ? number : null
}

function isNamed(value: unknown): boolean {
  return isRecord(value) || firstFilledText(value) !== ''
}
