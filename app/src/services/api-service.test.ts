/*
 * Checks what `ApiService` makes of the launcher's answers and failures before pages see them.
 * Most tests build a service over a fake launcher that gives one fixed answer to whatever is
 * asked, then compare the method's result or the recorded calls. Each test makes its own service,
 * so the only thing shared is the `features` object, whose spy is undone after each test.
 */
import { afterEach, describe, expect, test, vi } from 'vitest'
import type { LauncherBridge } from '../../bridge/table.ts'
import { features } from '../config/features.ts'
import { ApiService } from './api-service.ts'

/** Returns a fake service whose operations all return `answer`, or reject with it if it is an error. */
function serviceAnswering(answer: unknown) {
  // One entry for each call, in order: the operation's name, then its arguments as the launcher
  // received them.
  const calls: unknown[][] = []
  const operation =
    (name: string) =>
    async (...args: unknown[]) => {
      // Recorded before the answer is given, so that a call that rejects is listed too.
      calls.push([name, ...args])
      if (answer instanceof Error) throw answer
      return answer
    }
  // The fake has only these operations. A test of a method that sends another request must add its
  // name, or calling the undefined member throws a TypeError, which `_requestOrFailure` turns into
  // an ordinary failed answer that is easily taken for the expected one.
  const names = ['resetAll', 'stopModel', 'accountMe', 'accountLogin', 'detectVts', 'selectVtsDir', 'scanModelCatalog']
  names.push('checkVtsRunning', 'prepareEncryptedRuntime', 'loadModelViaApi')
  names.push('verifyDouyinStreamerId', 'downloadAuthImages', 'checkSlowModeStatus', 'douyinReportHistory')
  names.push('webViewLoad', 'getAppVersion')
  const launcher = Object.fromEntries(names.map(name => [name, operation(name)]))
  return { service: new ApiService(launcher as unknown as LauncherBridge), calls }
}

afterEach(() => vi.restoreAllMocks())

test('a failed call returns an answer with the members that callers read', async () => {
  const { service } = serviceAnswering(new Error('handler gone'))
  // The first four members come from `failedCall`. The last two are specific to this request and
  // have neutral values, so that a caller can read them without checking `success` first.
  expect(await service.checkSlowModeStatus()).toEqual({
    success: false,
    code: 'IPC_ERROR',
    message: 'handler gone',
    error: 'handler gone',
    enabled: false,
    active_models: [],
  })
  // An error without a text still gets a message: `String(new Error(''))` is "Error", so
  // `failedCall` doesn't reach its last resort, "IPC call failed".
  expect(await serviceAnswering(new Error('')).service.accountMe()).toMatchObject({ message: 'Error' })
})

describe('operations made from the table of requests', () => {
  test('return a failed call as an answer, but reject where the answer is a bare value', async () => {
    const { service } = serviceAnswering(new Error('handler gone'))
    expect(await service.webViewLoad(3, 'https://a.b')).toEqual({ success: false, error: 'handler gone' })
    // A failure record returned here would be taken for the version itself, so the caller has to
    // catch the error.
    await expect(service.getAppVersion()).rejects.toThrow('handler gone')
  })

  test('remove a progress listener when its signal is aborted', () => {
    const heard: unknown[] = []
    const left: unknown[] = []
    // `push` returns the new length, so the first listener gets 1, which serves as its
    // registration number. `offProgress` is bound because `push` needs its array as `this`.
    const launcher = { onProgress: (listener: unknown) => heard.push(listener), offProgress: left.push.bind(left) }
    const service = new ApiService(launcher as unknown as LauncherBridge)
    const life = new AbortController()
    service.onProgress(() => {}, life.signal)
    // Nothing may be removed before the abort; otherwise the last check would also pass for a
    // listener dropped at once.
    expect(left).toEqual([])
    life.abort()
    expect(left).toEqual([1])
  })
})

describe('requests to the runtime name the edition', () => {
  test.each([true, false])('when the launcher is the global edition: %s', async isGlobal => {
    vi.spyOn(features, 'isGlobal').mockReturnValue(isGlobal)
    const { service, calls } = serviceAnswering({ success: true })
    await service.resetAll('D:\\VTS', true)
    await service.loadModelViaApi('Akari', 'D:\\VTS')
    // An edition given by the caller wins over the launcher's own. Only the run with `isGlobal`
    // true proves it, since in the other run both values are false.
    await service.loadModelViaApi('Akari', 'D:\\VTS', false)
    expect(calls).toEqual([
      ['resetAll', 'D:\\VTS', true, isGlobal],
      ['loadModelViaApi', 'Akari', 'D:\\VTS', isGlobal],
      ['loadModelViaApi', 'Akari', 'D:\\VTS', false],
    ])
  })
})

describe('VTube Studio', () => {
  // The first folder lies inside an installation and is cut back by three levels to its root. The
  // third has the same last name but no installation around it, so it stays whole: the name
  // `Live2DModels` alone is not enough to shorten a path.
  test.each([
    ['D:\\Games\\VTube Studio\\VTube Studio_Data\\StreamingAssets\\Live2DModels', 'D:\\Games\\VTube Studio'],
    ['D:\\Games\\VTube Studio', 'D:\\Games\\VTube Studio'],
    ['D:\\Live2DModels', 'D:\\Live2DModels'],
    [null, null],
  ])('selectVtsDir returns for the chosen folder %s the folder %s', async (chosen, folder) => {
    expect(await serviceAnswering(chosen).service.selectVtsDir()).toBe(folder)
  })

  test('detectVts returns the folder of VTube Studio, or why it was not found', async () => {
    // The launcher calls the folder `vts_root`, while pages read it as `path`.
    const { service } = serviceAnswering({ success: true, vts_root: 'D:\\VTS' })
    expect(await service.detectVts()).toMatchObject({ success: true, path: 'D:\\VTS' })
    const failed = serviceAnswering({ success: false }).service
    expect(await failed.detectVts()).toMatchObject({ success: false, error: '未找到 VTS' })
  })

  test('checkVtsRunning says that VTube Studio runs or not only when the check has worked', async () => {
    // Once the check has worked, a missing `vts_running` counts as not running.
    for (const [answer, running] of [
      [{ success: true, vts_running: true }, true],
      [{ success: true }, false],
    ] as const) {
      expect(await serviceAnswering(answer).service.checkVtsRunning()).toMatchObject({ vts_running: running })
    }
    // Covers both ways to fail: a rejected call and an answer with `success: false`. The member
    // has to be absent, not false, or callers would take an unknown state for a stopped program.
    for (const answer of [new Error('gone'), { success: false, error: 'gone' }]) {
      expect(await serviceAnswering(answer).service.checkVtsRunning()).not.toHaveProperty('vts_running')
    }
  })

  test('scanModelCatalog rejects when the models can’t be read, since an empty list would mean that there are none', async () => {
    const { service } = serviceAnswering(new Error('gone'))
    await expect(service.scanModelCatalog('D:\\VTS', false)).rejects.toThrow('gone')
  })
})

describe('letters', () => {
  test('a streamer ID that can’t be checked doesn’t stop the user', async () => {
    // `true` is an answer of the wrong shape; it is treated like a failed call, and `blocking:
    // false` lets the user go on in both cases.
    for (const answer of [new Error('offline'), true]) {
      expect(await serviceAnswering(answer).service.verifyDouyinStreamerId('1')).toMatchObject({
        success: false,
        blocking: false,
        code: 'PROVIDER_ERROR',
      })
    }
  })

  // A bare list counts as success, and a refusal keeps its own code. The last two rows tell an
  // answer without content (`UNKNOWN`) from a call that failed (`IPC_ERROR`). An error without a
  // text gets the default message here, not "Error" as in `accountMe`.
  test.each<[unknown, object]>([
    [[{ filename: 'a.png' }], { success: true, images: [{ filename: 'a.png' }], code: 'OK' }],
    [
      { success: false, code: 'WAITING' },
      { success: false, code: 'WAITING' },
    ],
    [null, { success: false, images: [], code: 'UNKNOWN', message: '下载失败' }],
    [new Error(''), { success: false, images: [], code: 'IPC_ERROR', message: '下载失败' }],
  ])(
    'downloadAuthImagesResult turns answer %# of the web service into images or a reason',
    async (answer, expected) => {
      expect(await serviceAnswering(answer).service.downloadAuthImagesResult('A1', 'Akari')).toMatchObject(expected)
    },
  )

  // The last row has an `images` list and still gives null, so `success: false` outweighs the
  // list.
  test.each([
    [[{ filename: 'a.png' }], [{ filename: 'a.png' }]],
    [{ success: true, images: [{ filename: 'a.png' }] }, [{ filename: 'a.png' }]],
    [{ success: false, code: 'WAITING', images: [] }, null],
  ])('downloadAuthImages returns the images in answer %# of the web service, or null', async (answer, expected) => {
    expect(await serviceAnswering(answer).service.downloadAuthImages('A1', 'Akari')).toEqual(expected)
  })

  test('downloadAuthImages rejects when the call fails', async () => {
    // Rejecting keeps a failed call apart from null, which means that the service answered without
    // giving images.
    await expect(serviceAnswering(new Error('gone')).service.downloadAuthImages('A1', 'Akari')).rejects.toThrow('gone')
  })

  test('douyinReportHistory returns no entries and the reason when the call fails', async () => {
    const { service } = serviceAnswering(new Error('gone'))
    // `entries` is an empty list, so a caller can go through it even after a failure.
    expect(await service.douyinReportHistory()).toEqual({ success: false, error: 'gone', entries: [] })
  })
})
