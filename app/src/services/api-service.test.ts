import { afterEach, describe, expect, test, vi } from 'vitest'
import type { LauncherBridge } from '../../bridge/table.ts'
import { features } from '../config/features.ts'
import { ApiService } from './api-service.ts'

/** Returns a fake service whose operations all return `answer`, or reject with it if it is an error. */
function serviceAnswering(answer: unknown) {
  const calls: unknown[][] = []
  const operation =
    (name: string) =>
    async (...args: unknown[]) => {
      calls.push([name, ...args])
      if (answer instanceof Error) throw answer
      return answer
    }
  const names = ['resetAll', 'stopModel', 'accountMe', 'accountLogin', 'detectVts', 'selectVtsDir', 'scanModelCatalog']
  names.push('checkVtsRunning', 'prepareEncryptedRuntime', 'loadModelViaApi')
  names.push('verifyDouyinStreamerId', 'downloadAuthImages', 'checkSlowModeStatus', 'douyinReportHistory')
  names.push('webViewLoad', 'getAppVersion')
  const launcher = Object.fromEntries(names.map(name => [name, operation(name)]))
  return { service: new ApiService(launcher as unknown as LauncherBridge), calls }
}

afterEach(() => vi.restoreAllMocks())

describe('one shape for every answer', () => {
  const ok = { success: true, code: 'OK', message: 'ok' }
  const envelope = { success: false, code: 'BUSY', message: 'wait', data: { a: 1 } }

  test.each<[string, unknown, object]>([
    ['an envelope stays', envelope, envelope],
    ['a list', [1], { ...ok, data: [1] }],
    ['nothing', null, { ...ok, data: null }],
    ['a plain false', false, { ...ok, data: false }],
    ['a record without success', { a: 1 }, { ...ok, data: { a: 1 } }],
    ['a bare failure', { success: false }, { success: false, code: 'ERROR', message: 'error' }],
    ['a failure with a reason', { success: false, error: 'no drive' }, { code: 'ERROR', message: 'no drive' }],
    [
      'a failure with a code',
      { success: false, code: 'X', message: 'm', error: 'e' },
      { code: 'X', message: 'm', error: 'e' },
    ],
  ])('%s', (_case, raw, expected) => {
    expect(serviceAnswering(null).service._toUnified(raw)).toMatchObject(expected)
  })

  test('the members of data win, so a failure inside is a failure', async () => {
    const { service } = serviceAnswering({
      success: true,
      code: 'OK',
      message: 'ok',
      data: { success: false, error: 'e' },
    })
    expect(await service._invokeData('stopModel', ['D:\\VTS', true])).toMatchObject({
      success: false,
      error: 'e',
      code: 'OK',
    })
  })

  test('a failed call is an answer with the members that callers read', async () => {
    const { service } = serviceAnswering(new Error('handler gone'))
    expect(await service.checkSlowModeStatus()).toEqual({
      success: false,
      code: 'IPC_ERROR',
      message: 'handler gone',
      error: 'handler gone',
      enabled: false,
      active_models: [],
    })
    expect(await serviceAnswering(new Error('')).service.accountMe()).toMatchObject({ message: 'Error' })
  })

  test('an operation that does not exist says so', async () => {
    const answer = await serviceAnswering(null).service.officialPackageList()
    expect(answer).toMatchObject({ success: false, code: 'IPC_NOT_FOUND', error: 'IPC not found: officialPackageList' })
  })
})

describe('requests as the table has them', () => {
  test('a failed call is an answer, but where a bare value is asked for', async () => {
    const { service } = serviceAnswering(new Error('handler gone'))
    expect(await service.webViewLoad(3, 'https://a.b')).toEqual({ success: false, error: 'handler gone' })
    await expect(service.getAppVersion()).rejects.toThrow('handler gone')
  })

  test('a progress listener is removed when its signal is aborted', () => {
    const heard: unknown[] = []
    const left: unknown[] = []
    const launcher = { onProgress: (listener: unknown) => heard.push(listener), offProgress: left.push.bind(left) }
    const service = new ApiService(launcher as unknown as LauncherBridge)
    const life = new AbortController()
    service.onProgress(() => {}, life.signal)
    expect(left).toEqual([])
    life.abort()
    expect(left).toEqual([1])
  })
})

test.each<[string, unknown, unknown[]]>([
  ['a list is several arguments', ['a', 1], ['a', 1]],
  ['an empty list is none', [], []],
  ['a record is one argument', { a: 1 }, [{ a: 1 }]],
  ['nothing is an empty record', undefined, [{}]],
])('arguments: %s', async (_case, given, sent) => {
  const { service, calls } = serviceAnswering(null)
  await service._invokeData('accountLogin', given as never)
  expect(calls).toEqual([['accountLogin', ...sent]])
})

describe('the edition goes along', () => {
  test.each([true, false])('global: %s', async isGlobal => {
    vi.spyOn(features, 'isGlobal').mockReturnValue(isGlobal)
    const { service, calls } = serviceAnswering({ success: true })
    await service.resetAll('D:\\VTS', true)
    await service.loadModelViaApi('Akari', 'D:\\VTS')
    await service.loadModelViaApi('Akari', 'D:\\VTS', false)
    expect(calls).toEqual([
      ['resetAll', 'D:\\VTS', true, isGlobal],
      ['loadModelViaApi', 'Akari', 'D:\\VTS', isGlobal],
      ['loadModelViaApi', 'Akari', 'D:\\VTS', false],
    ])
  })
})

describe('VTube Studio', () => {
  test.each([
    ['D:\\Games\\VTube Studio\\VTube Studio_Data\\StreamingAssets\\Live2DModels', 'D:\\Games\\VTube Studio'],
    ['D:\\Games\\VTube Studio', 'D:\\Games\\VTube Studio'],
    ['D:\\Live2DModels', 'D:\\Live2DModels'],
    [null, null],
    [{ success: false, error: 'no dialog' }, null],
  ])('the chosen folder %s means %s', async (chosen, folder) => {
    expect(await serviceAnswering(chosen).service.selectVtsDir()).toBe(folder)
  })

  test('finding it gives its folder, or the reason', async () => {
    const { service } = serviceAnswering({ success: true, vts_root: 'D:\\VTS' })
    expect(await service.detectVts()).toMatchObject({ success: true, path: 'D:\\VTS' })
    const failed = serviceAnswering({ success: false }).service
    expect(await failed.detectVts()).toMatchObject({ success: false, error: '未找到 VTS' })
  })

  test('it counts as running only when the answer says so', async () => {
    for (const [answer, running] of [
      [{ success: true, vts_running: true }, true],
      [{ success: true }, false],
    ] as const) {
      expect(await serviceAnswering(answer).service.checkVtsRunning()).toMatchObject({ vts_running: running })
    }
    for (const answer of [new Error('gone'), { success: false, error: 'gone' }]) {
      expect(await serviceAnswering(answer).service.checkVtsRunning()).not.toHaveProperty('vts_running')
    }
  })

  test('a failed scan answer is an empty catalogue, a failed scan call reaches the caller', async () => {
    const failed = { success: false, error: 'no folder' }
    expect(await serviceAnswering(failed).service.scanModelCatalog('D:\\VTS')).toEqual([])
    await expect(serviceAnswering(new Error('gone')).service.scanModelCatalog('D:\\VTS')).rejects.toThrow('gone')
  })

  test('the runtime’s own failure arrives whole', async () => {
    const refusal = { success: false, code: 'VFS_START_FAILED', error: 'no drive', error_en: 'No drive' }
    expect(await serviceAnswering(refusal).service.prepareEncryptedRuntime('D:\\VTS')).toEqual(refusal)
    expect(await serviceAnswering(null).service.prepareEncryptedRuntime('D:\\VTS')).toMatchObject({
      success: false,
      error: '准备加密运行时失败',
    })
  })
})

describe('letters', () => {
  test('a check that cannot be made does not block', async () => {
    for (const answer of [new Error('offline'), true]) {
      expect(await serviceAnswering(answer).service.verifyDouyinStreamerId('1')).toMatchObject({
        success: false,
        blocking: false,
        code: 'PROVIDER_ERROR',
      })
    }
  })

  test.each<[unknown, object]>([
    [[{ filename: 'a.png' }], { success: true, images: [{ filename: 'a.png' }], code: 'OK' }],
    [
      { success: false, code: 'WAITING' },
      { success: false, code: 'WAITING' },
    ],
    [null, { success: false, images: [], code: 'UNKNOWN', message: '下载失败' }],
    [new Error(''), { success: false, images: [], code: 'IPC_ERROR', message: '下载失败' }],
  ])('downloaded images %#', async (answer, expected) => {
    expect(await serviceAnswering(answer).service.downloadAuthImagesResult('A1', 'Akari')).toMatchObject(expected)
  })

  test.each([
    [[{ filename: 'a.png' }], [{ filename: 'a.png' }]],
    [{ success: true, images: [{ filename: 'a.png' }] }, [{ filename: 'a.png' }]],
    [{ success: false, code: 'WAITING', images: [] }, null],
  ])('the images alone %#', async (answer, expected) => {
    expect(await serviceAnswering(answer).service.downloadAuthImages('A1', 'Akari')).toEqual(expected)
  })

  test('the images alone: a failed call goes on to the caller', async () => {
    await expect(serviceAnswering(new Error('gone')).service.downloadAuthImages('A1', 'Akari')).rejects.toThrow('gone')
  })

  test('a failed history is an empty one with the reason', async () => {
    const { service } = serviceAnswering(new Error('gone'))
    expect(await service.douyinReportHistory()).toEqual({ success: false, error: 'gone', entries: [] })
  })
})
