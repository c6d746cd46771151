import type { UnknownRecord } from './records.ts'

/** One model found in the VTube Studio folder. */
export interface ModelCatalogEntry {
  /** Path of the model, which identifies the entry. */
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
  /** True while names and metadata haven't been read yet. */
  readonly metadata_pending?: boolean
  /** Where the model's file was, in order of time. Missing if the file was never moved or renamed. */
  readonly places?: readonly ModelPlace[]
  /** Address of the icon for an `<img>`. Missing when the model has none. */
  readonly iconBase64?: string
}

export interface ModelPlace {
  readonly path: string
  /** Time since when the file is there, in milliseconds since 1970. 0 for its first place. */
  readonly since: number
}
