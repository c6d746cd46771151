import type { Answer } from './results.ts'
import type { CloudDiskInfo } from './shop.ts'

/** A model that is free until a day, and for sale afterwards. */
export interface FreeCampaign {
  readonly campaign_id?: string | number
  /** Earlier name of the same. */
  readonly id?: string | number
  readonly character_name?: string
  readonly product_name?: string
  readonly product_id?: string | number
  /** The last free day: `2027-01-31`. */
  readonly free_until?: string
  readonly free_end_date?: string
  readonly cover_url?: string
  /** From the root of the marketplace site. */
  readonly cover_small_path?: string
  /** In bytes. */
  readonly file_size?: number
  readonly lock_expressions?: boolean
  /** In yuan, once the campaign is over. */
  readonly activation_price?: string | number
}

export interface FreeModelChoice {
  readonly campaignId: string | number
  readonly characterName: string
}

export type CampaignList = { readonly campaigns: readonly FreeCampaign[] } & Answer

/** The three marks say that the model was there already; the other two, that it waits on a cloud disk. */
export type FreeModelDelivery = Answer & {
  readonly skipped?: boolean
  readonly already_owned?: boolean
  readonly existing_model?: boolean
  readonly external_download?: boolean
  readonly requires_external_download?: boolean
  readonly download_info?: CloudDiskInfo
}
