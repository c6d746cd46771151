import type { Answer } from './results.ts'

/** Who is signed in, as the account service describes them. Only what is there is known. */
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

/** Either spelling may carry a right. */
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
  /** What the site shows once the user is signed in there. */
  readonly targetUrl: string
  readonly purpose: string
  readonly locale: string
}

/**
 * Only a success says who is signed in, or, without a profile, that nobody is. After a failure nobody knows:
 * whoever was signed in before still counts as signed in.
 */
export type AccountStatus = Answer<{ readonly profile?: AccountProfile | null }>

export type SignedIn = Answer<{ readonly profile: AccountProfile }>

/** A code is on its way to the address; the token goes back together with it. */
export type CodeSent = Answer<{ readonly verify_token: string }>

/** The address has an account already, and it is signed in now; or the account is still to be made. */
export type MailConfirmed = Answer<
  | { readonly token: string; readonly profile: AccountProfile }
  | { readonly verified_token: string; readonly token?: undefined }
>

export type ResetAllowed = Answer<{ readonly reset_token: string }>

/** The address works once. */
export type WebviewTicket = Answer<{ readonly redirect_url: string }>
