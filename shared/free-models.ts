import type { Answer } from './results.ts'
import type { CloudDiskInfo } from './shop.ts'

/** A model that is free until a certain day and for sale afterwards. */
export interface FreeCampaign {
  readonly campaign_id?: string | number
  /** Earlier name of `campaign_id`. */
  readonly id?: string | number
  readonly character_name?: string
  readonly product_name?: string
  readonly product_id?: string | number
  /** Last day on which the model is free, such as `2027-01-31`. */
  readonly free_until?: string
  readonly free_end_date?: string
  readonly cover_url?: string
  /** Path on the marketplace's website. */
  readonly cover_small_path?: string
  /** File size in bytes. */
  readonly file_size?: number
  readonly lock_expressions?: boolean
  /** Price in yuan after the campaign. */
  readonly activation_price?: string | number
}

export interface FreeModelChoice {
  readonly campaignId: string | number
  readonly characterName: string
}

export type CampaignList = { readonly campaigns: readonly FreeCampaign[] } & Answer

/**
 * Result of a download. The first three members mean that the user already has the model, the others that it must be
 * downloaded from a cloud disk.
 */
export type FreeModelDelivery = Answer & {
  readonly skipped?: boolean
  readonly already_owned?: boolean
  readonly existing_model?: boolean
  readonly external_download?: boolean
  readonly requires_external_download?: boolean
  readonly download_info?: CloudDiskInfo
}
