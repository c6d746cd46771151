/*
 * Checks when importing a bundle asks the user, shows the notice and starts the encrypted models.
 * The faked question and the simulated bridge write to one journal, so each case compares both the
 * steps and their order.
 */
import { beforeEach, expect, test, vi } from 'vitest'

const { bridge } = await vi.hoisted(() => import('../../../services/fake-bridge.ts'))
const user = vi.hoisted(() => ({ agrees: false }))
vi.mock('../live/ask-before-restart.ts', () => ({
  async askBeforeRestart() {
    bridge.journal.push('asked')
    return user.agrees
  },
}))
vi.mock('../../../utils/toast.ts')

import { configService } from '../../../services/config-service.ts'
import { maybeLaunchImportedEncryptedModels } from './encrypted-models.ts'

beforeEach(() => {
  bridge.reset({ launchAllModels: { success: true } })
  configService.setVtsPath('D:\\VTS')
  // Emptied last, so that nothing from the setup counts as a step of the test.
  bridge.journal.length = 0
})

const model = { installedAsEncryptedModel: true } as never
const picture = { installedAsEncryptedModel: false } as never

// Columns: bundle, expected journal, import result, the user's answer. In the third case the
// answer is false and the launch still happens, because skipped models raise no question.
test.each([
  [
    'a new model, whose user agrees',
    ['asked', 'success notice', 'launchAllModels'],
    { imported: [picture, model], skipped: [] },
    true,
  ],
  ['a new model, whose user is on air', ['asked'], { imported: [model], skipped: [] }, false],
  ['a model that was here', ['success notice', 'launchAllModels'], { imported: [picture], skipped: [model] }, false],
  ['pictures', [], { imported: [picture], skipped: [] }, true],
])('importing a bundle with %s leads to %j', async (_what, done, bundle, agrees) => {
  user.agrees = agrees
  await maybeLaunchImportedEncryptedModels(bundle, 'notice')
  expect(bridge.journal).toEqual(done)
})
