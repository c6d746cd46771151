import { accountPage } from './account-page.ts'

/** Returns the signed-in user's name. Null when no user is signed in, empty when the account has no name. */
export function accountName(): string | null {
  const { profile } = accountPage
  return profile && (profile.user?.username || profile.user?.mail || '')
}

/** Returns the signed-in user's email address, which was verified at registration. Empty when no user is signed in. */
export function accountMail(): string {
  return accountPage.profile?.user?.mail ?? ''
}

/** True for creators and administrators. They can publish presets and add instructions to cameras. */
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
