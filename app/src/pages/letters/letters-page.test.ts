/*
 * Checks what the letters page lists and which warnings it gives when orders, records or states
 * can't be read. Each test scripts the bridge's answers, runs `init()` or `refresh()` on a new
 * page, and then looks at the list last handed to the renderer or at the bridge's journal. An
 * array holds answers for successive calls, so its order must follow the order in which the page
 * asks.
 */
import { expect, test, vi } from 'vitest'

/**
 * Hoisted, so that the fake bridge is loaded before the static imports below bring in the page and
 * its services.
 */
const { bridge } = await vi.hoisted(() => import('../../services/fake-bridge.ts'))

vi.mock('../../utils/toast.ts')

vi.mock('../filing/report-panel.ts', () => ({}))
vi.mock('../../js/page-containers.ts', () => ({ pageContainer: () => null }))
// Returning the view itself makes each redraw of the page run `#view()` at once, which hands the
// current list to `renderRecords`. Before `init()` a redraw does nothing.
vi.mock('../../components/show-view.ts', () => ({ showView: (_place: null, view: () => void) => view }))
/** The list that the page has rendered last. */
const shown = vi.hoisted(() => ({ list: {} as RecordList }))
vi.mock('./records-view.ts', () => ({ renderRecords: (list: RecordList) => Object.assign(shown, { list }) }))

import { configService } from '../../services/config-service.ts'
import { DouyinPage } from './letters-page.ts'
import type { RecordList } from './records-view.ts'

const noRecords = { success: true, records: [] }

test('the letters page names letters whose state can’t be read, until it can', async () => {
  vi.spyOn(configService, 'getVtsPath').mockReturnValue('/vts')
  bridge.reset({
    getUserInfo: { success: true, user_info: {}, characters: { 琥珀狐: { order_id: 'A1' } } },
    getAuthRecords: [noRecords, noRecords, { success: true, records: [{ order_id: 'A1', is_auth: 1 }] }],
    checkAuthDownloadStatus: [new Error('gone'), { success: false, code: 'SERVICE_TIMEOUT', error: '超时' }],
  })
  // One page serves all three visits, because it remembers its last warning and takes it back when
  // the next load begins. The third visit finds as many records as letters, so it asks for no
  // status and warns of nothing.
  const page = new DouyinPage()
  for (const _visit of [1, 2, 3]) await page.refresh()
  const warnings = ['gone', '超时'].map(reason => `没能读到全部授权状态：${reason}`)
  expect(bridge.journal.filter(line => line.includes('没能'))).toEqual(
    warnings.flatMap(text => [`warning ${text}`, `taken back: ${text}`]),
  )
})

test('the letters page keeps its list and shows the reason when the orders can’t be read', async () => {
  vi.spyOn(configService, 'getVtsPath').mockReturnValue('/vts')
  const unread = { success: false, error: '磁盘未连接' }
  const read = { success: true, user_info: {}, characters: { 琥珀狐: { order_id: 'A1' } } }
  const records = [{ order_id: 'A1', is_auth: 1 }]
  bridge.reset({ getUserInfo: [unread, read, unread], getAuthRecords: { success: true, records } })
  const page = new DouyinPage()
  await page.init()
  // With no earlier list to keep, the reason appears in the list itself, so the journal holds no
  // warning.
  expect([shown.list, bridge.journal]).toEqual([{ kind: 'failed', reason: '磁盘未连接' }, ['getUserInfo']])
  for (const _visit of [1, 2]) await page.refresh()
  // `is_auth: 1` proves that the list read from the service has stayed: the provisional list made
  // from the orders has 0.
  expect(shown.list).toMatchObject({ kind: 'records', isLoading: false, records: [{ is_auth: 1 }] })
  expect(bridge.journal.at(-1)).toBe('warning 没能读到授权记录：磁盘未连接')
})

test('the letters page stops loading when a second visit can’t read the orders', async () => {
  vi.spyOn(configService, 'getVtsPath').mockReturnValue('/vts')
  const read = { success: true, user_info: {}, characters: { 琥珀狐: { order_id: 'A1' } } }
  bridge.reset({
    getUserInfo: [read, { success: false, error: '磁盘未连接' }],
    getAuthRecords: new Promise(() => {}),
  })
  const page = new DouyinPage()
  // Not awaited, since the records never arrive and this promise would never settle.
  void page.init()
  await vi.waitFor(() => expect(shown.list).toMatchObject({ kind: 'records', isLoading: true }))
  await page.refresh()
  // The list on screen was still provisional, so the failure replaces it instead of leaving it
  // there with a warning.
  expect(shown.list).toEqual({ kind: 'failed', reason: '磁盘未连接' })
})

test.each([
  ['a refusal without a reason', { success: false, code: 'REFUSED', error: '系统繁忙' }, { isNew: true }],
  [
    'an error of the service',
    { success: false, code: 'SERVICE_ERROR', error: '服务器暂时出错' },
    { isStatusUnknown: true },
  ],
  ['an approval without a record', { success: true, can_download: true }, { isStatusUnknown: true }],
])('the letters page shows all other letters when one brings %s', async (_name, answer, expected) => {
  // A and B share order B1, but only B has a record, so the status is asked for A, C, D and E, in
  // this order. A's refusal leaves its state unknown because the order has a record. The same
  // refusal for C, whose order has none, means that no application exists.
  const approved = { characterenum: 'B', order_id: 'B1', is_auth: 1 }
  bridge.reset({
    getUserInfo: ordersOf({ A: 'B1', B: 'B1', C: 'C1', D: 'D1', E: 'E1' }),
    getAuthRecords: [{ success: true, records: [approved] }, noRecords],
    checkAuthDownloadStatus: [
      { success: false, code: 'REFUSED', error: '系统繁忙' },
      answer,
      { success: true, can_download: false, is_auth: 0 },
      { success: false, code: 'NOT_APPLIED', error: '尚未提交' },
    ],
  })
  await new DouyinPage().init()
  // `toMatchObject` ignores extra properties but compares the length and order of arrays, so a
  // lost letter would fail the test.
  expect(shown.list).toMatchObject({
    records: [
      approved,
      // Another application could replace the one that the order's records belong to
      { characterenum: 'A', isStatusUnknown: true },
      { characterenum: 'C', ...expected },
      { characterenum: 'D', is_auth: 0 },
      { characterenum: 'E', isNew: true },
    ],
  })
})

test('the letters page waits only once for a service that can’t be reached', async () => {
  const approved = { characterenum: 'A', order_id: 'A1', is_auth: 1 }
  bridge.reset({
    getUserInfo: ordersOf({ A: 'A1', B: 'B1', C: 'C1' }),
    getAuthRecords: [
      { success: true, records: [approved] },
      { success: false, code: 'SERVICE_TIMEOUT', error: '超时' },
    ],
  })
  await new DouyinPage().init()
  // B and C count as unknown because no completed list exists yet from which their earlier state
  // could be taken.
  const unread = ['B', 'C'].map(characterenum => ({ characterenum, isStatusUnknown: true }))
  expect(shown.list).toMatchObject({ records: [approved, ...unread] })
  // Three orders lead to only two requests: after B's timeout, C gets the same problem without
  // being asked for. Only the first problem is shown.
  expect(bridge.journal).toEqual([
    'getUserInfo',
    'getAuthRecords',
    'getAuthRecords',
    'warning 没能读到全部授权状态：超时',
  ])
})

/**
 * Also stubs the folder path, without which the page would assume that there are no orders and not
 * ask the bridge. `{ A: 'B1' }` becomes `{ A: { order_id: 'B1' } }`; the names are the keys, so
 * several characters can share an order.
 */
function ordersOf(orders: Readonly<Record<string, string>>): object {
  vi.spyOn(configService, 'getVtsPath').mockReturnValue('/vts')
  const characters = Object.fromEntries(Object.entries(orders).map(([name, order_id]) => [name, { order_id }]))
  return { success: true, user_info: {}, characters }
}
