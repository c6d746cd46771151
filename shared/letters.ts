import { recordOf, recordsIn, type UnknownRecord } from './records.ts'
import type { Answer } from './results.ts'

/** An authorisation letter. It allows its holder to stream with a model on a platform. */
export interface AuthRecord {
  /** Name of the model. */
  readonly characterenum?: string
  readonly order_id?: string
  /** Platform name such as `抖音`, or an older code such as `douyin`. */
  readonly platform?: string
  readonly streamer_name?: string
  readonly streamer_id?: string
  readonly party_name?: string
  readonly mail?: string
  readonly wherebuy?: string
  readonly where_buy?: string
  /** 1: approved, -1: rejected. All other values mean that the letter is under review. */
  readonly is_auth?: string | number | null
  /** 1 when the letter may be downloaded. */
  readonly is_allowed?: string | number | null
  /** `authorized` when the model may be used in the platform's own streaming program. */
  readonly live_companion_state?: string
  readonly live_companion_receipt?: {
    readonly distributed_at?: string
    readonly holder_count?: string | number
  }
}

export type LettersRead = Answer<{ readonly records: readonly AuthRecord[] }>

export type LetterApplied = Answer<{
  readonly live_companion?: { readonly state?: string }
  /** True when everything was saved except the streamer ID. */
  readonly uid_change_rejected?: boolean
  readonly uid_change_message?: string
}>

export interface StreamerContext {
  readonly license_id?: string
  readonly order_id?: string
  readonly character_name?: string
  /** Earlier name of `character_name`. */
  readonly character?: string
  readonly platform?: string
}

/** Result of a streamer ID check. Only `blocking` refuses the ID; a failed check never does. */
export interface StreamerCheck {
  readonly success: boolean
  readonly valid: boolean
  readonly blocking: boolean
  readonly applicable?: boolean
  /** `NOT_APPLICABLE`: this platform needs no check. `PROVIDER_ERROR`: the check could not be made. */
  readonly code?: string
  readonly message?: string
  readonly nickname?: string
}

export type LetterState = Answer<{
  readonly can_download?: boolean
  readonly is_auth?: string | number | null
  readonly is_allowed?: string | number | null
}>

export interface LetterImage {
  readonly filename: string
  /** The image as a data URL in Base64. */
  readonly data: string
}

/** `code` says why there are no images: `PENDING_REVIEW`, `REJECTED` and others. */
export type LetterImages = Answer & { readonly images?: readonly LetterImage[] }

export type LettersSaved = Answer<{
  readonly folder: string
  /** Number of images that were saved. */
  readonly savedCount: number
}>

/** Content of `user_info.json` in the VTube Studio folder: the streamer's last details and all orders. */
export interface UserInfo {
  readonly user_info: StreamerDetails
  readonly characters: Readonly<Record<string, CharacterOrder>> | readonly ListedCharacter[]
}

export interface StreamerDetails {
  readonly streamer_name?: string
  readonly streamer_id?: string
  readonly party_name?: string
  readonly mail?: string
}

export interface CharacterOrder {
  readonly order_id?: string
  readonly where_buy?: string
  readonly wherebuy?: string
  /** Other orders of the same model, the newest last. Earlier launchers read only `order_id`. */
  readonly earlier_orders?: readonly CharacterOrder[]
}

/** Lists a model's orders from its entry in the map of models, the newest last. */
export function ordersOfModel(entry: unknown): UnknownRecord[] {
  const { earlier_orders, ...newest } = recordOf(entry)
  return [...recordsIn(earlier_orders), newest]
}

/** A model's order as earlier launchers have stored it. */
export interface ListedCharacter extends CharacterOrder {
  readonly characterenum?: string
  readonly character_name?: string
  readonly name?: string
}

export type UserInfoRead = Answer<UserInfo>
