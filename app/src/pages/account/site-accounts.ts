import type { AccountProfile } from '../../../../shared/account.ts'
import { ExclusiveGate } from '../../../../shared/async/exclusive-gate.ts'
import { apiService } from '../../services/api-service.ts'
import { readStored, writeStored } from '../../services/stored-json.ts'

/** Sites inside the launcher that keep their visitor signed in: the drawing site, and Douyin's page for letters. */
const partitions = ['persist:artwork', 'persist:douyin'] as const
/** Key of the id of the launcher's user whose cookies these sites have. Empty for a guest. */
const key = 'sites_user'

interface DrawingSite {
  /** True when the site was last opened without signing in the launcher's user. */
  readonly isGuest: boolean
  /** Opens the site's home page, signed in as the launcher's current user. An unsaved drawing is lost. */
  startOver(): Promise<void>
}

/**
 * Signs the sites out when the launcher's user signs out or another one signs in. Then the drawing site starts over, and
 * also when the user signs in after it was opened for a guest.
 */
export function followUserOnSites(drawingSite: DrawingSite): void {
  const changes = new ExclusiveGate()
  let isSignedOut = false
  window.addEventListener('account-profile-changed', ({ detail: { profile, reason } }) => {
    const hasSignedIn = profile !== null && isSignedOut
    isSignedOut = profile === null
    // A session that has only expired says nothing about who uses the launcher, and a site may hold an unsaved drawing
    if (!profile && reason !== 'logout') return
    void changes.run(async () => {
      const isOther = await changeUser(userIdOf(profile))
      if (isOther || (hasSignedIn && drawingSite.isGuest)) await drawingSite.startOver()
    })
  })
}

/** Deletes the cookies of the earlier user, who may have been a guest. False when the user is the same. */
async function changeUser(user: string): Promise<boolean> {
  // A stored id of digits is read as a number
  const earlierUser = String(readStored(key) ?? '')
  if (user === earlierUser) return false
  const answers = await Promise.all(partitions.map(each => apiService.webViewDeleteCookies(each)))
  // After a failure, the next user's sign-in deletes the cookies
  if (answers.every(({ success }) => success)) writeStored(key, user)
  return true
}

function userIdOf(profile: AccountProfile | null): string {
  const { user_id, id, uid, mail } = profile?.user ?? {}
  return String(user_id ?? id ?? uid ?? mail ?? '')
}
