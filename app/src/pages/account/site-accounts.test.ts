import { expect, test, vi } from 'vitest'
import type { AccountProfile } from '../../../../shared/account.ts'

const { bridge } = await vi.hoisted(() => import('../../services/fake-bridge.ts'))

import { followUserOnSites } from './site-accounts.ts'

test('the sites forget a user who signs out or is followed by another one, and only then', async () => {
  bridge.reset({ webViewDeleteCookies: { success: true } })
  vi.stubGlobal('window', new EventTarget())
  followUserOnSites(async () => void bridge.journal.push('start over'))
  const [one, other] = [1, 2].map(user_id => ({ user: { user_id } }))
  const after = async (profile: AccountProfile | null | undefined, reason = '') => {
    bridge.journal = []
    const detail = { profile: profile ?? null, previousProfile: null, reason }
    window.dispatchEvent(new CustomEvent('account-profile-changed', { detail }))
    await new Promise(resolve => setTimeout(resolve, 5))
    return bridge.journal
  }
  const forgotten = ['webViewDeleteCookies', 'webViewDeleteCookies', 'start over']
  expect(await after(null)).toEqual([])
  expect(await after(one)).toEqual(['start over'])
  expect(await after(one)).toEqual([])
  // The session has expired: the site may hold an unsaved drawing
  expect(await after(null)).toEqual([])
  expect(await after(one)).toEqual(['start over'])
  expect(await after(null)).toEqual([])
  expect(await after(other)).toEqual(forgotten)
  expect(await after(null, 'logout')).toEqual(forgotten)
  expect(await after(null, 'logout')).toEqual([])
  expect(bridge.calls.slice(0, 2)).toEqual([
    ['webViewDeleteCookies', 'persist:artwork'],
    ['webViewDeleteCookies', 'persist:douyin'],
  ])
})
