/*
 * Merges given colour overlay presets into the user's own. The saved overlays are read once into a
 * working list, and each given preset is either matched against that list or saved through the
 * backend and then added to it, so that repeats within one import are found too. The result maps
 * given ids to those of matching overlays, and the list is read again after the last save.
 */
import { isRecord, type UnknownRecord } from '../../../../../shared/records.ts'
import { apiService } from '../../../services/api-service.ts'
import { numberOr } from '../workflow/values.ts'
import { type Names, noNames } from './names-here.ts'
import { readOverlays } from './read-lists.ts'

/** Adds the colour overlays that the user does not have yet. Gives the ids of those that he has under another one. */
export async function applyOverlayConfigs(configs: readonly UnknownRecord[]): Promise<Names> {
  const given = configs.filter(({ domain, data }) => domain === 'colorOverlay' && isRecord(data))
  if (given.length === 0) return noNames
  const ids = new Map<string, string>()
  const known: UnknownRecord[] = (await readOverlays()).map(preset => ({ ...preset }))
  for (const { data } of given) {
    const preset = { ...structuredClone(data as UnknownRecord) }
    const id = String(preset.id ?? '')
    // Presets with such an id are neither saved nor mapped, so references to them keep their id.
    if (id.startsWith('builtin_')) continue
    const here = sameOverlay(known, preset)
    if (here) {
      // A given `custom_a` that looks like the known `custom_b` yields `custom_a` → `custom_b`.
      // Equal ids need no entry.
      if (id && here.id && here.id !== id) ids.set(id, String(here.id))
      continue
    }
    const named = { ...preset, id: id || newOverlayId() }
    const answer = await apiService.cpCoSaveCustom(named, { preserveExisting: true })
    // A preset whose save failed stays unknown, so an equal one later in the list is tried again.
    if (answer.success) known.push(named)
    else console.warn('[CP] colour overlay was not saved:', named.id, answer.error)
  }
  await readOverlays()
  return ids
}

export function sameOverlay(existing: readonly UnknownRecord[], preset: UnknownRecord): UnknownRecord | undefined {
  const wanted = comparable(preset)
  const ofThatId = existing.find(({ id }) => id && id === preset.id)
  // The id decides before the looks: an overlay that the user has changed still counts as the same
  // one and isn't saved over.
  return ofThatId ?? existing.find(other => comparable(other) === wanted)
}

/** What makes an overlay look as it does; presets of earlier versions lack some of it. */
function comparable(preset: UnknownRecord): string {
  const text = (value: unknown) => String(value ?? '')
  // Defaults make a missing member equal to its usual value: no `display` compares like `display:
  // 1`. The id is left out on purpose, since equal looks under another id must match.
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

function newOverlayId(): string {
  return `custom_${Date.now().toString(36)}${Math.random().toString(36).slice(2, 6)}`
}
