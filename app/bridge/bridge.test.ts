/*
 * Runs both halves of the bridge against each other in one process. The mocked page link hands
 * each request text to the host's `answerRequest` and gives the reply text to the receiver that
 * `page.ts` registered. Tests call the global `launcher` as the page would, then look at the
 * arguments the handlers got or at what came back.
 */
import { beforeAll, beforeEach, describe, expect, test, vi } from 'vitest'
import { answerRequest, answerSynchronously, eventText, registerHandlers } from './host.ts'
import { type LauncherBridge, requests } from './table.ts'

/** Connects `page.ts` and `host.ts` by passing texts, as the window does. */
const link = vi.hoisted(() => ({ receive: (_text: string) => {} }))

const post = async (text: string) => link.receive(await answerRequest(text))
const sentAtOnce: string[] = []

vi.mock('../../platform/shell/page-link.ts', () => ({
  takePageLink: () => ({
    post,
    postAtOnce(text: string) {
      sentAtOnce.push(JSON.parse(text).name)
      return post(text)
    },
    listen(receive: (text: string) => void) {
      link.receive = receive
    },
    requestSynchronously: answerSynchronously,
  }),
}))

type Call = (...args: unknown[]) => unknown
let launcher: LauncherBridge & Record<string, Call>
let received: unknown[][]

beforeAll(async () => {
  // Answers the new length of `received`, a number that JSON can carry. `received` is looked up at
  // each call, so the array renewed before each test is the one that fills.
  const record = (...args: unknown[]) => received.push(args)
  registerHandlers(requests, Object.fromEntries(Object.keys(requests).map(name => [name, record])) as never)
  // Imported only here because `page.ts` takes the link while it loads, and the mock then needs
  // `post`, which a static import would reach before it is set.
  await import('./page.ts')
  launcher = globalThis.launcher as typeof launcher
})

beforeEach(() => {
  received = []
})

/**
 * Replaces the recording handlers of one asynchronous and one synchronous request, so both paths
 * get the same answer. The replacement lasts for the tests that follow.
 */
function answerWith(answer: Call): void {
  const { getAppVersion, readSharedStateSync } = requests
  const handlers = { getAppVersion: answer, readSharedStateSync: answer }
  registerHandlers({ getAppVersion, readSharedStateSync }, handlers as never)
}

// Each row holds the operation, the arguments given and those that reach the handler. Only
// undefined is replaced by a default, so `cpGetItems` turns nothing into true but keeps false.
test.each<[string, unknown[], unknown[]]>([
  ['setRuntimeAutostart', [], [{}]],
  ['setRuntimeAutostart', [null], [{}]],
  ['cpMoveItem', ['text'], [{}]],
  ['cpMoveItem', [[1, 2]], [[1, 2]]],
  ['cpMoveItem', [{ x: 1 }, 'more'], [{ x: 1 }]],
  ['cpGetItems', [], [true]],
  ['cpGetItems', [false], [false]],
  ['cpGetPPEffectsDetail', [], ['']],
  ['cpUpdatePPValues', ['[]', 0.5, true], ['[]', 0.5, true, false]],
  ['cpLoadItem', [], []],
  ['freeModelDownload', [], []],
  ['launchModel', ['宵.dat', '', false], ['宵.dat', '', false]],
])('%s(%j) sends %j', async (operation, given, sent) => {
  await launcher[operation]?.(...given)
  // Also catches a misspelt operation: `?.` skips the call, and `received` stays empty.
  expect(received).toEqual([sent])
})

test('what viewers see never waits for a long text, and nothing else overtakes it', async () => {
  // Emptied in place, since the mock pushes to this same array and earlier tests have filled it.
  sentAtOnce.length = 0
  const names = ['cpTriggerHotkey', 'changeSharedState', 'cpMoveItem', 'cpExportShare', 'cpStopTransfer']
  for (const name of names) await launcher[name]?.()
  expect(sentAtOnce).toEqual(['cpTriggerHotkey', 'cpMoveItem'])
})

describe('answers', () => {
  test('reach the page as plain data, at once where it stands still', async () => {
    answerWith(() => ({ 名: [1, null], left: undefined }))
    expect(await launcher.getAppVersion()).toEqual({ 名: [1, null] })
    expect(launcher.readSharedStateSync('key')).toEqual({ 名: [1, null] })
    // JSON has no undefined, so the host writes null.
    answerWith(() => undefined)
    expect(launcher.readSharedStateSync('key')).toBeNull()
  })

  // The BigInt handler succeeds; it is writing the reply that throws, which the host must catch as
  // well.
  test.each([
    [
      'a handler that throws',
      () => {
        throw new Error('broken')
      },
      'broken',
    ],
    ['an answer that is no plain data', () => 1n, 'BigInt'],
  ])('%s fails the call instead of leaving it open', async (_, answer, reason) => {
    answerWith(answer)
    await expect(launcher.getAppVersion()).rejects.toThrow(reason)
    expect(() => launcher.readSharedStateSync('key')).toThrow(reason)
  })
})

test('every listener hears each event until it is removed, whatever the others do', () => {
  const heard: string[] = []
  launcher.onProgress(() => {
    throw new Error('broken')
  })
  const handle = launcher.onProgress(({ percent }) => heard.push(`first ${percent}`))
  launcher.onProgress(({ percent }) => heard.push(`second ${percent}`))
  const remove = launcher.onV1DownloadProgress(({ percent }) => heard.push(`V1 ${percent}`))
  const send = (percent: number) => {
    link.receive(eventText('progress', { type: 'progress', percent }))
    link.receive(eventText('v1-download-progress', { percent, message: '' }))
  }
  send(1)
  // Without a handle nothing is removed, and removing a handle twice does no harm.
  launcher.offProgress()
  launcher.offProgress(handle)
  launcher.offProgress(handle)
  remove()
  send(2)
  expect(heard).toEqual(['first 1', 'second 1', 'V1 1', 'second 2'])
})
