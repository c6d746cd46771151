import { firstFilledText, isRecord, recordOf, type UnknownRecord } from '../../../../../shared/records.ts'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'

export interface PresetFolder {
  readonly id: string
  readonly name: string
  /** Position among the folders. Null if the package gives none. */
  readonly order: number | null
}

/** Returns the folder of a preset, which packages write in several ways. `id` and `name` are empty if there is none. */
export function presetFolder(preset: LivePresetSummary): PresetFolder {
  const meta = recordOf(preset.meta)
  const { folder, category, folderName, folderId } = preset
  const source = [folder, category, meta.folder, meta.category, folderName, folderId].find(isNamed)
  const record = recordOf(source)
  const order = numberFrom(preset.folderOrder, meta.folderOrder, record.order)
  const position = order !== null && order >= 0 ? order : null
  if (!isRecord(source)) return { id: firstFilledText(source), name: firstFilledText(source), order: position }
  return {
    id: firstFilledText(record.id, record.folderId, folderId, meta.folderId),
    name: firstFilledText(record.name, record.folderName, folderName, meta.folderName),
    order: position,
  }
}

/** Returns the value by which the filter selects the folder. */
export function folderKeyOf(preset: LivePresetSummary): string {
  const { id, name } = presetFolder(preset)
  return id || name
}

export interface FolderChoice {
  readonly key: string
  readonly name: string
}

/** Returns the folders in the order that packages give, then in the order of their presets. */
export function folderChoices(presets: readonly LivePresetSummary[]): readonly FolderChoice[] {
  const folders = new Map<string, { readonly name: string; readonly order: number }>()
  for (const preset of presets) {
    const { id, name, order } = presetFolder(preset)
    const key = id || name
    if (key === '') continue
    const known = folders.get(key)
    const position = Math.min(known?.order ?? Number.POSITIVE_INFINITY, order ?? Number.POSITIVE_INFINITY)
    folders.set(key, { name: known?.name ?? (name || key), order: position })
  }
  return [...folders]
    .sort(([, one], [, other]) => (one.order === other.order ? 0 : one.order - other.order))
    .map(([key, { name }]) => ({ key, name }))
}

export const allFolders = 'all'

/** Returns the presets of a folder in display order. */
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

/** Reads the first value that is set. Null if it isn't a number, even if later values are. */
function numberFrom(...values: readonly unknown[]): number | null {
  const given = values.find(value => value !== undefined && value !== null && value !== '')
  const number = given === undefined ? Number.NaN : Number(given)
  return Number.isFinite(number) ? number : null
}

function isNamed(value: unknown): boolean {
  return isRecord(value) || firstFilledText(value) !== ''
}
