import { isRecord, type UnknownRecord } from '../../../../../../shared/records.ts'

/** The launcher's own scene in VTube Studio, which shows all others. Longer names would be cut there, so both end early. */
export const runtimeSlot = { name: 'TVR_LIVE_PRESET_ADVANC', group: 'TVR_LIVE_PRESET_RUNTIM' } as const

const schema = 'tvr_vts_item_scene_template_v1'

/** A scene as the backend has made it from VTube Studio's file, without anything that belongs to one computer. */
export interface PortableTemplate extends UnknownRecord {
  readonly schema: typeof schema
}

export function isPortableTemplate(value: unknown): value is PortableTemplate {
  return isRecord(value) && asText(value.schema) === schema
}

export function asText(value: unknown): string {
  return value === undefined || value === null ? '' : String(value).trim()
}
