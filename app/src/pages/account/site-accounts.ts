import type { AccountProfile } from '../../../../shared/account.ts'
import { ExclusiveGate } from '../../../../shared/async/exclusive-gate.ts'
import { apiService } from '../../services/api-service.ts'
import { readStored, writeStored } from '../../services/stored-json.ts'

/** Sites inside the launcher that keep their visitor signed in: the drawing site, and Douyin's page for letters. */
const partitions = ['persist:artwork', 'persist:douyin'] as const
/** Key of the id of the launcher's user whose cookies these sites have. Empty for a guest. */
const key = 'sites_user'

/**
 * Signs the sites out when the launcher's user signs out or another one signs in. Then, and after every sign-in, calls
 * `startOver` to show the drawing site's first page to the new user.
 */
export function followUserOnSites(startOver: () => Promise<void>): void {
  const changes = new ExclusiveGate()
  let isSignedOut = false
  window.addEventListener('account-profile-changed', ({ detail: { profile, reason } }) => {
    const hasSignedIn = profile !== null && isSignedOut
    isSignedOut = profile === null
    // A session that has only expired says nothing about who uses the launcher, and a site may hold an unsaved drawing
    if (!profile && reason !== 'logout') return
    void changes.run(async () => {
      const isOther = await changeUser(userIdOf(profile))
      if (isOther || hasSignedIn) await startOver()
    })
  })
}

/** Deletes the cookies of an earlier user. False when the user is the same. */
async function changeUser(user: string): Promise<boolean> {
  // A stored id of digits is read as a number
  const earlierUser = String(readStored(key) ?? '')
  if (user === earlierUser) return false
  const answers = earlierUser ? await Promise.all(partitions.map(each => apiService.webViewDeleteCookies(each))) : []
  // After a failure, the next user's sign-in deletes the cookies
  if (answers.every(({ success }) => success)) writeStored(key, user)
  return true
}

function userIdOf(profile: AccountProfile | null): string {
  const { user_id, id, uid, mail } = profile?.user ?? {}
  return String(user_id ?? id ?? uid ?? mail ?? '')
}
