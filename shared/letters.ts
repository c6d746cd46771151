import type { Answer } from './results.ts'

/** An authorisation letter: with it a streaming platform lets its holder go live with a model. */
export interface AuthRecord {
  /** Name of the model. */
  readonly characterenum?: string
  readonly order_id?: string
  /** A label such as `抖音`, or an older code such as `douyin`. */
  readonly platform?: string
  readonly streamer_name?: string
  readonly streamer_id?: string
  readonly party_name?: string
  readonly mail?: string
  readonly wherebuy?: string
  readonly where_buy?: string
  /** 1 approved, -1 refused, anything else under review. */
  readonly is_auth?: string | number | null
  /** 1: may be downloaded. */
  readonly is_allowed?: string | number | null
  /** `authorized` once the model may be used in the platform's own program. */
  readonly live_companion_state?: string
  readonly live_companion_receipt?: {
    readonly distributed_at?: string
    readonly holder_count?: string | number
  }
}

export type LetterApplied = Answer<{
  readonly live_companion?: { readonly state?: string }
  /** The rest was saved, the streamer's ID was not. */
  readonly uid_change_rejected?: boolean
  readonly uid_change_message?: string
}>

export interface StreamerContext {
  readonly license_id?: string
  readonly order_id?: string
  readonly character_name?: string
  /** Earlier name of the same. */
  readonly character?: string
  readonly platform?: string
}

/** A check only advises: `blocking` alone refuses an ID, and a check that failed never does. */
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
  /** A data address with the picture in Base64. */
  readonly data: string
}

/** `code` says why there are none: `PENDING_REVIEW`, `REJECTED` and others. */
export type LetterImages = Answer & { readonly images?: readonly LetterImage[] }

export type LettersSaved = Answer<{
  readonly folder: string
  /** Pictures that lie there now. */
  readonly savedCount: number
}>

/** What the streamer told last, and the order of each model; kept in the VTube Studio folder. */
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
}

/** The form in which earlier launchers have written them. */
export interface ListedCharacter extends CharacterOrder {
  readonly characterenum?: string
  readonly character_name?: string
  readonly name?: string
}

export type UserInfoRead = Answer<UserInfo>
