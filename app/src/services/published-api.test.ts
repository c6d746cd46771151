import { expect, test, vi } from 'vitest'
import type { LauncherBridge } from '../../bridge/table.ts'
import { apiService } from './api-service.ts'
import { PublishedApiService } from './published-api.ts'

function serviceAnswering(answer: unknown) {
  const operation = vi.fn(async (..._args: unknown[]) => answer)
  const launcher = { accountLogin: operation, accountMe: operation, stopModel: operation } as unknown as LauncherBridge
  return { service: new PublishedApiService(launcher), operation }
}

const ok = { success: true, code: 'OK', message: 'ok' }
const wrapped = { success: false, code: 'BUSY', message: 'wait', data: { a: 1 } }

test.each<[string, unknown, object]>([
  ['an answer that is already wrapped', wrapped, wrapped],
  ['a list', [1], { ...ok, data: [1] }],
  ['null', null, { ...ok, data: null }],
  ['false', false, { ...ok, data: false }],
  ['a record without success', { a: 1 }, { ...ok, data: { a: 1 } }],
  ['a failure without a reason', { success: false }, { success: false, code: 'ERROR', message: 'error' }],
  ['a failure with a reason', { success: false, error: 'no drive' }, { code: 'ERROR', message: 'no drive' }],
  [
    'a failure with a code',
    { success: false, code: 'X', message: 'm', error: 'e' },
    { code: 'X', message: 'm', error: 'e' },
  ],
])('callers from outside get %s in the common form', (_case, answer, expected) => {
  expect(serviceAnswering(null).service._toUnified(answer)).toMatchObject(expected)
})

test('an operation called from outside returns the common form with the members of the answer beside it', async () => {
  const answer = { success: true, mail: 'a@b.c' }
  expect(await serviceAnswering(answer).service.accountMe()).toEqual({ ...ok, ...answer, data: answer })
  const failedInside = { ...ok, data: { success: false, error: 'e' } }
  expect(await serviceAnswering(failedInside).service.stopModel('D:\\VTS')).toMatchObject({
    success: false,
    error: 'e',
  })
})

test('a request that the launcher does not know fails with IPC_NOT_FOUND', async () => {
  const answer = await serviceAnswering(null).service.officialPackageList()
  expect(answer).toMatchObject({ success: false, code: 'IPC_NOT_FOUND', error: 'IPC not found: officialPackageList' })
})

test.each<[string, unknown, unknown[]]>([
  ['a list as several arguments', ['a', 1], ['a', 1]],
  ['an empty list as no argument', [], []],
  ['a record as one argument', { a: 1 }, [{ a: 1 }]],
  ['an empty record when the caller gives nothing', undefined, [{}]],
])('_invokeData sends %s', async (_case, given, sent) => {
  const { service, operation } = serviceAnswering(null)
  await service._invokeData('accountLogin', given)
  expect(operation.mock.calls).toEqual([sent])
})

test('pages call an operation that was replaced from outside', async () => {
  const published = (globalThis as unknown as { apiService: PublishedApiService }).apiService
  published.accountMe = async () => ({ success: false, error: 'replaced' })
  expect(await apiService.accountMe()).toEqual({ success: false, error: 'replaced' })
})
