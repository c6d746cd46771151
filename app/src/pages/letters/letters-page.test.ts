import { expect, test, vi } from 'vitest'

const { bridge } = await vi.hoisted(() => import('../../services/fake-bridge.ts'))

vi.mock('../../utils/toast.ts')

vi.mock('../filing/report-panel.ts', () => ({}))
vi.mock('../../js/page-containers.ts', () => ({ pageContainer: () => null }))
vi.mock('../../components/show-view.ts', () => ({ showView: (_place: null, view: () => void) => view }))
/** The list that the page has rendered last. */
const shown = vi.hoisted(() => ({ list: {} as RecordList }))
vi.mock('./records-view.ts', () => ({ renderRecords: (list: RecordList) => Object.assign(shown, { list }) }))

import { configService } from '../../services/config-service.ts'
import { DouyinPage } from './letters-page.ts'
import type { RecordList } from './records-view.ts'

test('letters whose state cannot be read are told, until it can', async () => {
  vi.spyOn(configService, 'getVtsPath').mockReturnValue('/vts')
  bridge.reset({
    getUserInfo: { success: true, user_info: {}, characters: { 琥珀狐: { order_id: 'A1' } } },
    getAuthRecordsByOrder: [[], [], [{ order_id: 'A1', is_auth: 1 }]],
    checkAuthDownloadStatus: [new Error('gone'), { success: false, code: 'SERVICE_TIMEOUT', error: '超时' }],
  })
  const page = new DouyinPage()
  for (const _visit of [1, 2, 3]) await page.refresh()
  const warnings = ['gone', '超时'].map(reason => `没能读到全部授权状态：${reason}`)
  expect(bridge.journal.filter(line => line.includes('没能'))).toEqual(
    warnings.flatMap(text => [`warning ${text}`, `taken back: ${text}`]),
  )
})

test('orders that cannot be read are no empty list, and a list that is there stays', async () => {
  vi.spyOn(configService, 'getVtsPath').mockReturnValue('/vts')
  const unread = { success: false, error: '磁盘未连接' }
  const read = { success: true, user_info: {}, characters: { 琥珀狐: { order_id: 'A1' } } }
  bridge.reset({ getUserInfo: [unread, read, unread], getAuthRecordsByOrder: [[{ order_id: 'A1', is_auth: 1 }]] })
  const page = new DouyinPage()
  await page.init()
  expect([shown.list, bridge.journal]).toEqual([{ kind: 'failed', reason: '磁盘未连接' }, ['getUserInfo']])
  for (const _visit of [1, 2]) await page.refresh()
  expect(shown.list).toMatchObject({ kind: 'records', isLoading: false, records: [{ is_auth: 1 }] })
  expect(bridge.journal.at(-1)).toBe('warning 没能读到授权记录：磁盘未连接')
})

test('a visit that cannot read the orders ends the loading state of the one before', async () => {
  vi.spyOn(configService, 'getVtsPath').mockReturnValue('/vts')
  const read = { success: true, user_info: {}, characters: { 琥珀狐: { order_id: 'A1' } } }
  bridge.reset({
    getUserInfo: [read, { success: false, error: '磁盘未连接' }],
    getAuthRecordsByOrder: new Promise(() => {}),
  })
  const page = new DouyinPage()
  void page.init()
  await vi.waitFor(() => expect(shown.list).toMatchObject({ kind: 'records', isLoading: true }))
  await page.refresh()
  expect(shown.list).toEqual({ kind: 'failed', reason: '磁盘未连接' })
})

test.each([
  { success: false, code: 'SERVICE_TIMEOUT', error: '超时' },
  { success: false, error: '系统繁忙', message: '系统繁忙' },
])('each bought model has an entry that says what is known about its letter, also after %j', async refusal => {
  vi.spyOn(configService, 'getVtsPath').mockReturnValue('/vts')
  const orders = { A: 'B1', B: 'B1', C: 'C1', D: 'D1', E: 'E1' }
  const characters = Object.fromEntries(Object.entries(orders).map(([name, order_id]) => [name, { order_id }]))
  const approved = { characterenum: 'B', order_id: 'B1', is_auth: 1 }
  bridge.reset({
    getUserInfo: { success: true, user_info: {}, characters },
    getAuthRecordsByOrder: [[approved], []],
    checkAuthDownloadStatus: [
      { success: false, code: 'NOT_APPLIED', error: '尚未提交' },
      { success: true, can_download: false, is_auth: 0 },
      refusal,
    ],
  })
  await new DouyinPage().init()
  const entry = (name: string, more: object) => expect.objectContaining({ characterenum: name, ...more })
  const unread = ['D', 'E'].map(name => entry(name, { isStatusUnknown: true }))
  expect(shown.list).toMatchObject({
    records: [approved, entry('A', { isNew: true }), entry('C', { is_auth: 0 }), ...unread],
  })
  expect(bridge.calls.filter(([name]) => name === 'checkAuthDownloadStatus')).toHaveLength(3)
})
