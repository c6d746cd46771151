import type { Answer } from './results.ts'

/** The signed-in user as the account service describes them. The service may leave out any member. */
export interface AccountProfile {
  readonly user?: AccountUser
  readonly creator?: CreatorStatus
}

export interface AccountUser {
  readonly user_id?: string | number
  readonly id?: string | number
  readonly uid?: string | number
  readonly username?: string
  readonly mail?: string
  readonly is_creator?: boolean
  readonly is_admin?: boolean
}

/** Rights of a creator. The service uses either spelling. */
export interface CreatorStatus {
  readonly is_creator?: boolean
  readonly isCreator?: boolean
  readonly can_publish?: boolean
  readonly canPublish?: boolean
}

export interface Mail {
  readonly mail: string
}

export interface Credentials extends Mail {
  readonly password: string
}

export interface MailCode {
  readonly verify_token: string
  readonly code: string
}

export interface NewAccount {
  readonly verified_token: string
  readonly password: string
}

export interface NewPassword {
  readonly reset_token: string
  readonly password: string
}

export interface WebviewTicketRequest {
  /** Page that the site shows after the sign-in. */
  readonly targetUrl: string
  readonly purpose: string
  readonly locale: string
}

/** A success without a profile means that no user is signed in. After a failure, the known profile stays valid. */
export type AccountStatus = Answer<{ readonly profile?: AccountProfile | null }>

export type SignedIn = Answer<{ readonly profile: AccountProfile }>

/** A code was sent to the email address. The token must be sent back together with the code. */
export type CodeSent = Answer<{ readonly verify_token: string }>

/** `token`: the address has an account, now signed in. `verified_token`: an account can be created. */
export type MailConfirmed = Answer<
  | { readonly token: string; readonly profile: AccountProfile }
  | { readonly verified_token: string; readonly token?: undefined }
>

export type ResetAllowed = Answer<{ readonly reset_token: string }>

/** `redirect_url` works only once. */
export type WebviewTicket = Answer<{ readonly redirect_url: string }>
