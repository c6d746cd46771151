/*
 * Imports colour overlays from shared configurations and finds out which of them the user already
 * has. The stored presets are read first, each given overlay is compared with them and saved if it
 * is new, and the presets are read again at the end so that the store holds the additions. The
 * result maps given ids to the ids of equal overlays, so that references can be redirected.
 */
import { isRecord, textOf, type UnknownRecord } from '../../../../../../shared/records.ts'
import { apiService } from '../../../../services/api-service.ts'
import { i18n } from '../../../../services/i18n.ts'
import { reasonOf } from '../../../../services/user-language.ts'
import { showWarning } from '../../../../utils/toast.ts'
import { type ImportedNames, noNames } from '../../share/imported-names.ts'
import { numberOr } from '../../workflow/values.ts'
import { coLightStore } from './co-light-store.ts'

/**
 * Adds colour overlays that the user doesn't have yet. If the user has the same overlay under another id, returns that
 * id.
 */
export async function applyOverlayConfigs(configs: readonly UnknownRecord[]): Promise<ImportedNames> {
  const given = configs.flatMap(({ domain, data }) => (domain === 'colorOverlay' && isRecord(data) ? [data] : []))
  if (given.length === 0) return noNames
  const ids = new Map<string, string>()
  await coLightStore.readPresets()
  // This list grows with each saved overlay, so a second equal one in the same import is not saved
  // again but mapped to the first.
  const known: UnknownRecord[] = coLightStore.presets.map(preset => ({ ...preset }))
  for (const preset of given) {
    const id = String(preset.id ?? '')
    if (id.startsWith('builtin_')) continue
    const existing = sameOverlay(known, preset)
    if (existing) {
      // Only a differing id needs an entry: if "custom_a" looks like the stored "custom_b", the
      // map gets custom_a → custom_b.
      if (id && existing.id && existing.id !== id) ids.set(id, String(existing.id))
      continue
    }
    // A given id is kept, so references to it stay valid without an entry in the map.
    const named = { ...preset, id: id || newOverlayId() }
    const answer = await apiService.cpCoSaveCustom(named, { preserveExisting: true })
    // A failure is reported and the loop goes on with the next overlay.
    if (answer.success) known.push(named)
    else showWarning(`${textOf(preset.name)}: ${reasonOf(answer) || i18n.t('cp.coSaveFailed')}`)
  }
  await coLightStore.readPresets()
  return ids
}

/**
 * Looks for the same id first, and that wins even if the values differ. Only then does it look for
 * equal values under another id. Empty ids match nothing.
 */
export function sameOverlay(existing: readonly UnknownRecord[], preset: UnknownRecord): UnknownRecord | undefined {
  const wanted = comparable(preset)
  const ofThatId = existing.find(({ id }) => id && id === preset.id)
  return ofThatId ?? existing.find(other => comparable(other) === wanted)
}

export function isSameOverlay(one: object, other: object): boolean {
  return comparable({ ...one }) === comparable({ ...other })
}

/** Returns a text that is equal for overlays that look the same. Earlier versions leave some members out. */
function comparable(preset: UnknownRecord): string {
  // Missing members count as their defaults: a preset without include_items equals one with true,
  // and one without display equals one with 1. The id is left out on purpose of the comparison,
  // since equal overlays can have different ones.
  const text = (value: unknown) => String(value ?? '')
  return JSON.stringify([
    text(preset.name).trim(),
    Boolean(preset.on),
    preset.is_static_color !== false,
    preset.static_color ?? null,
    numberOr(preset.base_value ?? 0, 0),
    numberOr(preset.overlay_value ?? 0, 0),
    numberOr(preset.smoothing ?? 0, 0),
    preset.include_items !== false,
    text(preset.window_name),
    text(preset.display_id),
    numberOr(preset.display ?? 1, 1),
  ])
}

/**
 * The time comes first, and the random characters tell apart ids made in the same millisecond. The
 * prefix must not be "builtin_", which the import skips, nor "win_", which the panel deletes by
 * another request.
 */
function newOverlayId(): string {
  return `custom_${Date.now().toString(36)}${Math.random().toString(36).slice(2, 6)}`
}
