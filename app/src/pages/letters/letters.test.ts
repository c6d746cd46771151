/*
 * Checks the functions that turn stored letters and the service's answers into what the user sees:
 * rows and buttons, characters with their orders, platform choices, messages after an application
 * or a failed download, and the zoom of the guide's picture. The tests call them directly with
 * plain objects and render no page. Many expected texts are written out here, so a new wording in
 * the code needs the same change in these tables.
 */
import { describe, expect, test, vi } from 'vitest'
import type { AuthRecord, LetterApplied } from '../../../../shared/letters.ts'
import { messagesAbout } from './apply/outcome.ts'
import { isSameStreamer, normalizeEditPreset } from './apply/preset.ts'
import { charactersIn } from './characters.ts'
import { describeDownloadAuthFailure } from './download/failure-text.ts'
import { initialPosition, movedBy, zoomedByWheel, zoomedTo } from './guide/image-zoom.ts'
import { type ListedLetter, liveCompanionTitle, rowOf } from './letter-records.ts'
import { isDouyinPlatform, normalizePlatformOptionValue } from './platforms.ts'

// Vitest runs hoisted code ahead of the static imports, and the await lets the fake bridge finish
// loading before the modules above are evaluated.
await vi.hoisted(() => import('../../services/fake-bridge.ts'))

/**
 * The base for the rows below. A case spreads it and overrides only the members it is about, so a
 * change here shifts the meaning of many cases.
 */
const approved: AuthRecord = {
  platform: '抖音',
  streamer_name: '星野小满',
  streamer_id: '2847163095',
  is_auth: 1,
  is_allowed: 1,
}

describe('the row of a letter', () => {
  // The last column lists only what differs from a row without download, warning or companion
  // button. An empty object therefore also proves that none of the three appears.
  test.each<[string, ListedLetter, string, { download?: true; warning?: string; companion?: string }]>([
    ['approved', approved, '已通过', { download: true, companion: 'open' }],
    [
      'in use',
      { ...approved, live_companion_state: 'authorized' },
      '已通过',
      { download: true, companion: 'authorized' },
    ],
    [
      'held back',
      { ...approved, is_allowed: 0 },
      '已通过',
      { warning: expect.stringContaining('已被限制'), companion: 'open' },
    ],
    [
      'approved as text',
      { ...approved, is_auth: '1', is_allowed: '1' },
      '已通过',
      { download: true, companion: 'open' },
    ],
    ['not applied for', { is_auth: 0, isNew: true }, '尚未申请', {}],
    [
      'held back without details',
      { ...approved, is_allowed: 0, streamer_id: '' },
      '已通过',
      { warning: '资料未填完，点「编辑」补全', companion: 'open' },
    ],
    ['refused', { ...approved, is_auth: -1, streamer_name: '' }, '已拒绝', {}],
    ['for TT', { ...approved, is_auth: 0, platform: 'TT语音', streamer_id: '' }, 'TT授权书审核中', {}],
    ['without details', { is_auth: 0, is_allowed: 1 }, '抖音授权书审核中', { warning: '资料未填完，点「编辑」补全' }],
    ['not looked at by anybody yet', { ...approved, is_auth: null }, '抖音授权书审核中', {}],
    ['of a platform that wants none', { ...approved, platform: '快手' }, '该平台无需授权书', { download: true }],
  ])(
    'shows text and buttons for one that is %s',
    (_case, record, text, { download = false, warning = '', companion = null }) => {
      // Compares only these members, so others, such as the badge's class, can change without
      // failing the test.
      expect(rowOf(record, false)).toMatchObject({
        status: { text },
        canDownload: download,
        warning,
        companion,
      })
    },
  )

  // The record equals the case "not looked at by anybody yet" above. Only the second argument
  // differs, and it must win over the state in the record.
  test('has no buttons while its state is being read', () => {
    const row = rowOf({ ...approved, is_auth: null }, true)
    expect(row).toMatchObject({
      status: { text: '加载中...' },
      canDownload: false,
      warning: '',
      companion: null,
    })
  })

  test('shows no state when the service could not be asked', () => {
    expect(rowOf({ isStatusUnknown: true }, false)).toMatchObject({
      status: { text: '暂时读不到状态' },
      isStatusUnknown: true,
      warning: '',
    })
  })

  test('says how many streamers use its model, even if there are none', () => {
    // Zero is a real count here: a check for truthiness in the title's code would drop the line
    // with the number of holders.
    const title = liveCompanionTitle({ live_companion_receipt: { holder_count: 0 } })
    expect(title).toBe('直播伴侣授权已下发\n持有人数: 0\n\n要换主播 / 改抖音ID：点这里')
  })
})

test('the letters page reads characters as all earlier launchers stored them', () => {
  const list = [
    { characterenum: '琥珀狐', order_id: 'A', wherebuy: '淘宝' },
    { name: '糯米兔', order_id: 'B' },
    { name: '没有订单' },
    { order_id: 'C' },
  ]
  // The cast lets the test pass both stored forms, a list and an object, whatever the declared
  // type says.
  const read = (characters: object) => charactersIn({ characters: characters as never })
  // Four entries go in and two come out: one without an order and one without a name are dropped.
  // A missing shop becomes an empty text.
  expect(read(list)).toEqual([
    { name: '琥珀狐', orderId: 'A', wherebuy: '淘宝' },
    { name: '糯米兔', orderId: 'B', wherebuy: '' },
  ])
  // In the object form the key is the model's name and the shop is called where_buy, yet the
  // result must equal that of the first list entry.
  expect(read({ 琥珀狐: { order_id: 'A', where_buy: '淘宝' } })).toEqual(read(list.slice(0, 1)))
})

test('the letters page lists each order of a model, in whatever form it was stored', () => {
  const orders = (characters: object) =>
    charactersIn({ characters: characters as never }).map(({ name, orderId }) => `${name} ${orderId}`)
  const entry = (order_id: string) => ({ characterenum: '琥珀狐', order_id })
  // The second A is a duplicate and disappears, while the order of first appearance stays.
  expect(orders([entry('A'), entry('B'), entry('A')])).toEqual(['琥珀狐 A', '琥珀狐 B'])
  // Earlier orders come before the current one, so B with the earlier order A gives A, B, just
  // like the list above.
  expect(orders({ 琥珀狐: { order_id: 'B', earlier_orders: [{ order_id: 'A' }] } })).toEqual(['琥珀狐 A', '琥珀狐 B'])
})

test.each([
  ['douyin', '抖音', true],
  ['抖音直播伴侣', '抖音', true],
  ['Website', '其他', false],
  ['快手', '快手', false],
  ['tt', 'tt', false],
  [' ', '', false],
])('the form of a letter shows the stored platform "%s" as "%s"', (platform, choice, isDouyin) => {
  // Checks both functions on the same raw text. "Website" finds its alias only after conversion to
  // lower case, "tt" has no alias and stays as it is, and a single space is trimmed to an empty
  // text.
  expect([normalizePlatformOptionValue(platform), isDouyinPlatform(platform)]).toEqual([choice, isDouyin])
})

test('a changed letter needs no new check if ID and platform stay the same', () => {
  const letter = normalizeEditPreset({ streamer_id: ' 28471 ', platform: 'douyin', mail: '', order_id: 7 })
  // The ID is trimmed, while the empty mail and the numeric order_id are left out. The platform
  // keeps its stored spelling.
  expect(letter).toEqual({ streamer_id: '28471', platform: 'douyin' })
  // The stored "douyin" and the form's "抖音" count as the same platform, so a different spelling
  // alone doesn't ask for a new check.
  expect(isSameStreamer(letter, '抖音', '28471')).toBe(true)
  expect(isSameStreamer(letter, 'TT语音', '28471')).toBe(false)
  expect(isSameStreamer(letter, '抖音', '28472')).toBe(false)
  // Two missing IDs are no match: an empty letter must not pass as already checked.
  expect(isSameStreamer({}, '抖音', '')).toBe(false)
})

// The state is read without regard to spaces and case: " Authorized " counts as authorized, and
// "FAIL" as a failure.
test.each<[object, string, readonly string[]]>([
  [{ live_companion: { state: ' Authorized ' } }, '直播伴侣授权已开通 ✅', []],
  [{ live_companion: { state: 'FAIL' } }, '最新审核状态。', ['开通失败，请稍后重试或联系客服']],
  [{ uid_change_rejected: true }, '最新审核状态。', ['抖音ID 没有修改（需要购买时登记的邮箱）']],
])('after an application the user reads all that the service answered: %j', (answer, end, warnings) => {
  const taken = { success: true, ...answer } as LetterApplied & { success: true }
  const messages = messagesAbout(taken, { isEdit: true, platform: '抖音' })
  // Compares only the end of the success text, cut to the length of the expected one, but the
  // whole list of warnings. An empty list thus proves that there was no warning.
  expect([messages.success.slice(-end.length), messages.warnings]).toEqual([end, warnings])
})

test('a user is not told to wait for a letter on a platform that needs none', () => {
  const told = (platform: string) => messagesAbout({ success: true }, { isEdit: false, platform }).success
  expect([told('B站'), told('TT语音')]).toEqual([
    expect.stringContaining('无需授权书'),
    expect.stringContaining('审核通过后'),
  ])
})

// A rejection keeps the service's message and adds a paragraph about customer service. Without a
// message, the text lists possible causes.
test.each([
  [
    { code: 'PENDING_REVIEW', message: '授权书还在审核中，审核通过后才能下载。' },
    '授权书还在审核中，审核通过后才能下载。',
  ],
  [{ code: 'REJECTED', message: '资料不符' }, '资料不符\n\n这个订单的授权书申请没有通过，请联系客服咨询。'],
  [{ code: 'UNKNOWN', message: '下载失败' }, '下载失败'],
  [{ code: 'OTHER' }, expect.stringContaining('可能原因')],
])('a download without pictures explains itself: %j', (answer, text) => {
  // One expected value is a matcher for part of a text, which toEqual understands and toBe would
  // not.
  expect(describeDownloadAuthFailure(answer)).toEqual(text)
})

test('the picture of the guide zooms from 1 to 6 and comes back to its place', () => {
  // Feeds the wheel function one step per notch: turn(10) makes ten steps of -10 each. A negative
  // step zooms in, so turn(-7) makes seven positive steps that zoom out.
  const turn = (notches: number, from = initialPosition) =>
    Array(Math.abs(notches)).fill(-notches).reduce(zoomedByWheel, from)
  // Ten notches to 5.23 is a factor of about 1.18 per notch. An eleventh would give about 6.18, so
  // the next line sees the upper limit of 6.
  expect(turn(10).zoom).toBeCloseTo(5.23, 2)
  expect(turn(11).zoom).toBe(6)
  const moved = movedBy(turn(7), 40, -20)
  expect(moved).toMatchObject({ x: 40, y: -20 })
  // Back at zoom 1 the offset of 40 and -20 must be gone too. The comparison is exact, so a
  // remainder from rounding would fail.
  expect(turn(-7, moved)).toEqual(initialPosition)
  // At zoom 1 the picture can't be moved, and a zoom that is not a number resets the position
  // instead of spreading NaN into it.
  expect(movedBy(initialPosition, 5, 5)).toEqual(initialPosition)
  expect(zoomedTo(moved, Number.NaN)).toEqual(initialPosition)
})
