import { beforeEach, expect, test, vi } from 'vitest'
import { configService } from '../../../services/config-service.ts'
import { dialogManager } from '../../../utils/dialog-manager.ts'
import type { FillChoice } from './fill-choice.ts'
import { showDownloadAuthDialog } from './find-letter.ts'

const { bridge } = await vi.hoisted(() => import('../../../services/fake-bridge.ts'))
const choice = vi.hoisted(() => ({ made: null as FillChoice | null }))
const build = vi.hoisted(() => ({ hasGuide: true }))

vi.mock('../../../utils/toast.ts')
vi.mock('../../../utils/dialog-manager.ts', () => ({ dialogManager: { show: vi.fn() } }))
vi.mock('../../../utils/loading-overlay.ts', () => ({ showLoading: () => {}, hideLoading: () => {} }))
vi.mock('../guides.ts', async original => ({
  ...(await original<typeof import('../guides.ts')>()),
  get hasFilingGuide() {
    return build.hasGuide
  },
}))
vi.mock('./fill-choice.ts', () => ({ showDouyinFillChoice: async () => choice.made }))
vi.mock('../../filing/report-panel.ts', () => ({
  douyinReportPanel: { open: async (letter: { folder: string }) => bridge.journal.push(`file ${letter.folder}`) },
}))

const ready = { success: true, can_download: false, is_auth: '1', is_allowed: 1 }
const waiting = { success: true, can_download: false, message: '审核中' }
const userInfo = {
  success: true,
  user_info: {},
  characters: { 琥珀狐: { order_id: 'A1' }, 糯米兔: { order_id: 'B2' } },
}
const answers = {
  getUserInfo: userInfo,
  checkAuthDownloadStatus: [waiting, ready],
  getAuthRecordsByOrder: [[]],
  downloadAuthImages: { success: true, images: [{ filename: 'a.png', data: '' }, {}, {}] },
  saveAuthImages: { success: true, folder: '/letter', savedCount: 2 },
  openFolder: { success: true },
  douyinOpenGuide: { success: true },
}

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(configService, 'getVtsPath').mockReturnValue('/vts')
  vi.mocked(dialogManager.show).mockReset().mockResolvedValue(null)
  choice.made = null
  build.hasGuide = true
  bridge.reset(structuredClone(answers))
})

const told = () => bridge.journal.filter(line => line.includes(' '))

test('downloading takes the only letter that is ready, and says how many pictures were saved', async () => {
  choice.made = 'auto'
  expect(await showDownloadAuthDialog()).toMatchObject({ characterName: '糯米兔', orderId: 'B2', fillMode: 'auto' })
  expect(told()).toEqual(['success 授权书已下载到电脑，共 2 张图片', 'file /letter'])
})

test('a user who files by hand gets the folder, and three seconds later the guide', async () => {
  choice.made = 'manual'
  await showDownloadAuthDialog()
  expect(told()).toEqual([expect.stringMatching(/文件夹已打开.*填报教程将在 3 秒后打开$/s)])
  expect(bridge.journal).not.toContain('douyinOpenGuide')
  await vi.advanceTimersByTimeAsync(3000)
  expect(bridge.journal.at(-1)).toBe('douyinOpenGuide')
})

test.each([
  ['抖音', ['success 授权书已下载到电脑，共 2 张图片', 'file /letter']],
  ['TT语音', [expect.stringMatching(/文件夹已打开.*填报教程将在 3 秒后打开$/s)]],
  ['B站', ['success 授权书已下载到电脑，共 2 张图片']],
])('the assistant files a letter for %s on that platform or not at all', async (platform, expected) => {
  choice.made = 'auto'
  const records = [
    { characterenum: '琥珀狐', platform: '抖音' },
    { characterenum: '糯米兔', platform },
  ]
  bridge.answers.getAuthRecordsByOrder = [records]
  await showDownloadAuthDialog()
  expect(told()).toEqual(expected)
})

test('a user who files by hand is promised no guide in a build without one', async () => {
  choice.made = 'manual'
  build.hasGuide = false
  await showDownloadAuthDialog()
  await vi.advanceTimersByTimeAsync(3000)
  expect([told(), bridge.journal.at(-1)]).toEqual([[expect.not.stringContaining('教程')], told()[0]])
})

test('the user picks one of several letters that are ready', async () => {
  bridge.answers.checkAuthDownloadStatus = ready
  vi.mocked(dialogManager.show).mockResolvedValue({ record: '1' })
  expect(await showDownloadAuthDialog()).toMatchObject({ orderId: 'B2' })
  vi.mocked(dialogManager.show).mockResolvedValue(null)
  expect(await showDownloadAuthDialog()).toBeUndefined()
})

test.each<[string, object, string]>([
  [
    'no letter is ready',
    { checkAuthDownloadStatus: [waiting, new Error('busy')] },
    'warning 现在还不能下载授权书：\n\n琥珀狐：审核中\n糯米兔：查询失败（busy）\n\n审核通过后再点「下载授权书」。',
  ],
  [
    'nobody knows an order',
    { getUserInfo: { ...userInfo, characters: {} } },
    'warning 未找到已授权的模型，请先启动模型',
  ],
  [
    'the orders cannot be read',
    { getUserInfo: { success: false, error: '磁盘未连接' } },
    'warning 没能读到本地记录：磁盘未连接',
  ],
  [
    'there are no pictures',
    { downloadAuthImages: { success: true, images: [] } },
    'warning 这个订单还没有可下载的授权书。',
  ],
  ['the disk is full', { saveAuthImages: { success: false, error: 'ENOSPC' } }, 'warning 保存失败: ENOSPC'],
])('a download of a letter explains the reason when %s', async (_case, change, text) => {
  Object.assign(bridge.answers, change)
  expect(await showDownloadAuthDialog()).toBeUndefined()
  expect(told()).toEqual([expect.stringContaining(text)])
})

test('cancelling the entry of an order number shows no message', async () => {
  bridge.answers.getUserInfo = { ...userInfo, characters: {} }
  expect(await showDownloadAuthDialog({ isEnteredByHand: true })).toBeUndefined()
  expect(told()).toEqual([])
})

test('without any answer about their state, all letters may be tried', async () => {
  bridge.answers.checkAuthDownloadStatus = { success: false, error: '离线' }
  vi.mocked(dialogManager.show).mockResolvedValue({ record: '0' })
  expect(await showDownloadAuthDialog()).toMatchObject({ orderId: 'A1' })
  expect(told()[0]).toBe('info 没能从服务器读到授权状态，将使用本地订单号尝试下载。')
})
