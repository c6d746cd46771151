import { expect, test, vi } from 'vitest'
import type { UpdateChoice } from './update-dialogs.ts'

const { bridge } = await vi.hoisted(() => import('../services/fake-bridge.ts'))
/** One for each dialog on the page. */
const answers = vi.hoisted(() => [] as ((choice: UpdateChoice) => void)[])

vi.mock('./update-dialogs.ts', () => ({
  showUpdateChoiceDialog: () => new Promise(resolve => answers.push(resolve)),
}))
vi.mock('../utils/loading-overlay.ts', () => ({ showLoading: () => {}, hideLoading: () => {} }))
vi.mock('../utils/toast.ts')

import { useTexts } from '../i18n/use-texts.ts'
import { updateChecker } from './update-checker.ts'
import { showUpdateDialog } from './update-flow.ts'

test('a release that two checks have found is offered once and downloaded once', async () => {
  await useTexts('en-US')
  bridge.reset({ downloadUpdate: { success: true } })
  updateChecker.downloadUrls = ['https://releases.example/setup.exe']
  const found = { hasUpdate: true, downloadUrl: 'https://releases.example/setup.exe' }
  const roads = [showUpdateDialog(found), showUpdateDialog(found)]
  await new Promise(resolve => setTimeout(resolve))
  expect(answers).toHaveLength(1)
  answers[0]?.('auto')
  await Promise.all(roads)
  expect(bridge.journal).toEqual(['downloadUpdate', 'success Update downloaded'])
})
