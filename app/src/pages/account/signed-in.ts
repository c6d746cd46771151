import { accountPage } from './account-page.ts'

/** Null while nobody is signed in, empty for an account without a name. */
export function accountName(): string | null {
  const { profile } = accountPage
  return profile && (profile.user?.username || profile.user?.mail || '')
}

/** Proved when the account was made. Empty while nobody is signed in. */
export function accountMail(): string {
  return accountPage.profile?.user?.mail ?? ''
}

/** Creators and administrators publish presets, and say for others how a camera is meant. */
export function isCreator(): boolean {
  const { user, creator } = accountPage.profile ?? {}
  return [
    user?.is_creator,
    user?.is_admin,
    creator?.is_creator,
    creator?.isCreator,
    creator?.can_publish,
    creator?.canPublish,
  ].includes(true)
}
