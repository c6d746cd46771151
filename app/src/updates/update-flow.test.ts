/*
 * Runs the update flow with a fake bridge and with dialogs that the tests answer. Calls, questions
 * and messages are noted in `bridge.journal` as one list, so a test can compare their order as
 * well as their content. The choice dialog stays open until a test calls the function that its
 * mock has put into `answers`. A test that answers it therefore starts the flow without awaiting
 * it, waits for that function, and awaits the flow only after the answer.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { UpdateChoice } from './update-dialogs.ts'

/**
 * The mock factories below are moved above the ordinary imports, so the bridge that they use has
 * to be loaded in a hoisted block.
 */
const { bridge } = await vi.hoisted(() => import('../services/fake-bridge.ts'))
/** Functions that answer the open update dialogs. */
const answers = vi.hoisted(() => [] as ((choice: UpdateChoice) => void)[])
const user = vi.hoisted(() => ({ mayCloseVts: true }))

vi.mock('./update-dialogs.ts', () => ({
  showUpdateChoiceDialog: () => new Promise(resolve => answers.push(resolve)),
  // `void` makes the answer undefined, which the flow takes as a no to the browser.
  showUpdateFallbackDialog: async (reason: string, hasClosedVts: boolean) =>
    void bridge.journal.push(`failed: ${reason}${hasClosedVts ? ', and VTube Studio was closed' : ''}`),
}))
vi.mock('../pages/control-panel/live/ask-before-restart.ts', () => ({
  async askBeforeRestart(reason: string) {
    bridge.journal.push(`may close VTube Studio for the ${reason}?`)
    return user.mayCloseVts
  },
}))
vi.mock('../utils/loading-overlay.ts', () => ({ showLoading: () => {}, hideLoading: () => {} }))
vi.mock('../utils/toast.ts')

import { useTexts } from '../i18n/use-texts.ts'
import { updateChecker } from './update-checker.ts'
import { checkForUpdates, showUpdateDialog } from './update-flow.ts'

const found = { hasUpdate: true, downloadUrl: 'https://releases.example/setup.exe' }
const idle = { updateClosesVts: { success: true, closesVts: false } }
const [open, closed] = [true, false].map(vts_running => ({ success: true, vts_running }))

beforeEach(async () => {
  await useTexts('en-US')
  // Empties the array in place, because the dialog mock keeps adding to this very array.
  answers.length = 0
  // A test that starts at the dialog has no check that would fill the addresses, and without them
  // `downloadAndInstall` throws.
  updateChecker.downloadUrls = [found.downloadUrl]
})

test('a release that two checks have found is offered once and downloaded once', async () => {
  bridge.reset({ ...idle, downloadUpdate: { success: true } })
  const roads = [showUpdateDialog(found), showUpdateDialog(found)]
  // Lets pending promise callbacks run first, so that a second dialog would already be counted in
  // the next line.
  await new Promise(resolve => setTimeout(resolve))
  expect(answers).toHaveLength(1)
  answers[0]?.('auto')
  await Promise.all(roads)
  expect(bridge.journal).toEqual(['updateClosesVts', 'downloadUpdate', 'success Update downloaded'])
})

test('an automatic update of a release without an installer says why the browser opens', async () => {
  bridge.reset(idle)
  vi.spyOn(updateChecker, 'openReleasePage').mockImplementation(() => void bridge.journal.push('release page'))
  const shown = showUpdateDialog({ ...found, downloadUrl: null })
  await vi.waitUntil(() => answers.length > 0)
  answers[0]?.('auto')
  await shown
  expect(bridge.journal).toEqual([expect.stringMatching(/^warning .*opens in your browser/), 'release page'])
})

test('a pre-release is not offered', async () => {
  // The bridge gives these answers one per call: first the pre-release, then a normal release with
  // the same tag. So only `prerelease` can make the difference.
  const releases = [true, false].map(prerelease => ({ success: true, releases: { tag_name: 'v99.0', prerelease } }))
  bridge.reset({ officialReleaseList: releases })
  const offered = [await updateChecker.checkForUpdates(), await updateChecker.checkForUpdates()]
  expect(offered.map(({ hasUpdate }) => hasUpdate)).toEqual([false, true])
})

test('a check that finds no release doesn’t say that this version is the latest', async () => {
  bridge.reset({ officialReleaseList: { success: true, releases: [] } })
  await checkForUpdates({ manual: true })
  expect(bridge.journal.join()).toMatch(/error Update check failed: The release service/)
})

const question = 'may close VTube Studio for the update?'
const onAir = { updateClosesVts: { success: true, closesVts: true } }
const refused = { downloadUpdate: { success: false, error: 'refused' } }

// A row gives the bridge's answers, the streamer's answer and the expected journal. Where open is
// followed by closed, VTube Studio runs at the look before the download and is gone at the look
// after the failure, which adds the last words to the message. An unsuccessful `updateClosesVts`
// counts as if the update would close it.
test.each([
  ['with other models on stage nobody is asked', idle, true, ['downloadUpdate', 'failed: refused']],
  [
    'nobody is asked about a closed one',
    { ...onAir, checkVtsRunning: closed },
    true,
    ['downloadUpdate', 'failed: refused'],
  ],
  ['a streamer may say no before the download', { ...onAir, checkVtsRunning: open }, false, [question]],
  [
    'who has said yes for nothing hears that the stage is empty',
    { ...onAir, checkVtsRunning: [open, closed] },
    true,
    [question, 'downloadUpdate', 'failed: refused, and VTube Studio was closed'],
  ],
  ['nobody knows what runs', { updateClosesVts: { success: false }, checkVtsRunning: open }, false, [question]],
])('before an update closes VTube Studio: %s', async (_case, state, mayCloseVts, expected) => {
  bridge.reset({ ...refused, ...state })
  user.mayCloseVts = mayCloseVts
  const road = showUpdateDialog(found)
  await vi.waitUntil(() => answers.length > 0)
  answers[0]?.('auto')
  await road
  // How often the state is looked up doesn't matter here, only what the user is asked and told and
  // whether a download starts.
  const looks = ['updateClosesVts', 'checkVtsRunning']
  expect(bridge.journal.filter(entry => !looks.includes(entry))).toEqual(expected)
})
