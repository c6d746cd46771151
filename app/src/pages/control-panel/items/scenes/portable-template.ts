import { isRecord, trimmedText, type UnknownRecord } from '../../../../../../shared/records.ts'

const schema = 'tvr_vts_item_scene_template_v1'

/** An item scene that the backend has converted from VTube Studio's file, without anything specific to one computer. */
export interface PortableTemplate extends UnknownRecord {
  readonly schema: typeof schema
}

export function isPortableTemplate(value: unknown): value is PortableTemplate {
  return isRecord(value) && trimmedText(value.schema) === schema
}
