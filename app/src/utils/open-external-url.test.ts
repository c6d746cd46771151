/*
 * Queues two failures in a fake bridge, a refused answer and an Error, and reads the bridge's
 * journal to check what the user hears.
 */
import { expect, test, vi } from 'vitest'

const { bridge } = await vi.hoisted(() => import('../services/fake-bridge.ts'))

vi.mock('./toast.ts')

import { useTexts } from '../i18n/use-texts.ts'
import { openExternalUrl } from './open-external-url.ts'

test('the user hears when no browser opens an address, which is tried only once', async () => {
  await useTexts('en-US')
  bridge.reset({ openExternal: [{ success: false, error: 'Unsupported external URL: file:' }, new Error('gone')] })
  for (const reason of ['Unsupported external URL: file:', 'gone']) {
    // Emptied each round, because the exact comparison below would also see the earlier round's
    // entries.
    bridge.journal = []
    expect(await openExternalUrl('file:///etc/passwd')).toBe(false)
    expect(bridge.journal).toEqual(['openExternal', expect.stringMatching(`^error .*${reason}`)])
  }
})
