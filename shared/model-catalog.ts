import type { UnknownRecord } from './records.ts'

/** One model found in the VTube Studio folder. */
export interface ModelCatalogEntry {
  /** Where the model lies; identifies the entry. */
  readonly path: string
  readonly id: string
  readonly name: string
  readonly product_name: string
  readonly model_name: string
  readonly author: string
  readonly size: number
  readonly source_type: 'encrypted' | 'plain'
  readonly corrupted?: boolean
  readonly corrupt_error?: string
  readonly corrupt_error_en?: string
  readonly corrupt_error_ja?: string
  readonly is_free?: boolean
  readonly metadata?: UnknownRecord
  /** Names and metadata are still to be read. */
  readonly metadata_pending?: boolean
  /** Usable as an image source; absent when the model has no icon. */
  readonly iconBase64?: string
}
