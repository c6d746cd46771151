import { isRecord, type UnknownRecord } from '../../../../../shared/records.ts'
import { apiService } from '../../../services/api-service.ts'
import { numberOr } from '../workflow/values.ts'
import { readOverlays } from './read-lists.ts'

/** Adds the colour overlays that the user does not have yet, under whatever id. */
export async function applyOverlayConfigs(configs: readonly UnknownRecord[]): Promise<void> {
  const given = configs.filter(({ domain, data }) => domain === 'colorOverlay' && isRecord(data))
  if (given.length === 0) return
  const known: UnknownRecord[] = (await readOverlays()).map(preset => ({ ...preset }))
  for (const { data, preserveExisting } of given) {
    const preset = { ...structuredClone(data as UnknownRecord) }
    if (String(preset.id ?? '').startsWith('builtin_') || hasSameOverlay(known, preset)) continue
    const named = { ...preset, id: String(preset.id || newOverlayId()) }
    const answer = await apiService.cpCoSaveCustom(named, { preserveExisting: preserveExisting !== false })
    if (answer.success) known.push(named)
    else console.warn('[CP] colour overlay was not saved:', named.id, answer.error)
  }
  await readOverlays()
}

export function hasSameOverlay(existing: readonly object[], preset: object): boolean {
  const wanted = comparable({ ...preset })
  return existing.some(other => {
    const { id }: UnknownRecord = { ...other }
    return (id && id === (preset as UnknownRecord).id) || comparable({ ...other }) === wanted
  })
}

/** What makes an overlay look as it does; presets of earlier versions lack some of it. */
function comparable(preset: UnknownRecord): string {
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

function newOverlayId(): string {
  return `custom_${Date.now().toString(36)}${Math.random().toString(36).slice(2, 6)}`
}
