/*
 * Dispatches a series of account changes to followUserOnSites and compares what the fake bridge
 * and a stub drawing site recorded after each one. The steps depend on each other: the stored user
 * id and the signed-out flag carry over from one call of `after` to the next, so reordering them
 * changes the expected results.
 */
import { expect, test, vi } from 'vitest'
import type { AccountProfile } from '../../../../shared/account.ts'

const { bridge } = await vi.hoisted(() => import('../../services/fake-bridge.ts'))

import { followUserOnSites } from './site-accounts.ts'

test('web sites in the launcher forget a user only when another one signs in, since an unsaved drawing is lost then', async () => {
  bridge.reset({ webViewDeleteCookies: { success: true } })
  vi.stubGlobal('window', new EventTarget())
  const drawingSite = { isGuest: false, startOver: async () => void bridge.journal.push('start over') }
  followUserOnSites(drawingSite)
  const [one, other] = [1, 2].map(user_id => ({ user: { user_id } }))
  const after = async (profile: AccountProfile | null | undefined, reason = '') => {
    bridge.journal = []
    const detail = { profile: profile ?? null, previousProfile: null, reason }
    window.dispatchEvent(new CustomEvent('account-profile-changed', { detail }))
    // The listener starts its work without anyone awaiting it, so the journal is read after a
    // short pause.
    await new Promise(resolve => setTimeout(resolve, 5))
    return bridge.journal
  }
  const forgotten = ['webViewDeleteCookies', 'webViewDeleteCookies', 'start over']
  expect(await after(null)).toEqual([])
  // A guest may have signed in to the sites
  expect(await after(one)).toEqual(forgotten)
  expect(await after(one)).toEqual([])
  // The session has expired: the site may hold an unsaved drawing
  expect(await after(null)).toEqual([])
  expect(await after(one)).toEqual([])
  expect(await after(null)).toEqual([])
  drawingSite.isGuest = true
  // The stored id is still that of `one`, so no cookies are deleted. Signing in after a guest
  // visit is reason enough to start over.
  expect(await after(one)).toEqual(['start over'])
  expect(await after(one)).toEqual([])
  expect(await after(null)).toEqual([])
  expect(await after(other)).toEqual(forgotten)
  expect(await after(null, 'logout')).toEqual(forgotten)
  expect(await after(null, 'logout')).toEqual([])
  expect(bridge.calls.slice(0, 2)).toEqual([
    ['webViewDeleteCookies', 'persist:artwork'],
    ['webViewDeleteCookies', 'persist:douyin'],
  ])
})
