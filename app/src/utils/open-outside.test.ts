/*
 * Gives a fake bridge two failures in turn and checks in its journal that each leads to one
 * attempt and one message.
 */
import { expect, test, vi } from 'vitest'

const { bridge } = await vi.hoisted(() => import('../pages/models/fake-bridge.ts'))

// Error texts go into the same journal as the bridge's calls, so one comparison covers both and
// their order.
vi.mock('./toast.ts', () => ({ showError: (text: string) => bridge.journal.push(text) }))

import { useTexts } from '../i18n/use-texts.ts'
import { openOutside } from './open-outside.ts'

test('an address that nothing opens is told, and is tried in no other way', async () => {
  await useTexts('en-US')
  bridge.reset({ openExternal: [{ success: false, error: 'Unsupported external URL: file:' }, new Error('gone')] })
  for (const reason of ['Unsupported external URL: file:', 'gone']) {
    bridge.journal = []
    expect(await openOutside('file:///etc/passwd')).toBe(false)
    expect(bridge.journal).toEqual(['openExternal', expect.stringContaining(reason)])
  }
})
