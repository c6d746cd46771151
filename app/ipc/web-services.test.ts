import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { BackendScript } from '../../e2e/script.ts'

/**
 * Checks what the backend receives of requests to the maker's web services, and what the page gets when the backend
 * fails.
 */

const script = new BackendScript()
let shared: typeof import('../lib/shared.ts')
let host: typeof import('../bridge/host.ts')

beforeAll(async () => {
  vi.stubEnv('LAUNCHER_BACKEND', script.program)
  vi.stubEnv('SCRIPT_FOLDER', script.folder)
  shared = await import('../lib/shared.ts')
  host = await import('../bridge/host.ts')
  const modules = [import('./account.ts'), import('./shop.ts'), import('./auth.ts'), import('./free-models.ts')]
  for (const { register } of await Promise.all(modules)) register()
})
beforeEach(() => {
  Object.assign(shared.state, { currentVtsRoot: '/vts' })
  script.answer({})
})
afterAll(() => script.remove())

const order = { productId: 12, paymentMethod: 'alipay', userEmail: 'a@b.c', streamerName: '', streamerId: '1' }
const purchase = { productId: 12, characterName: '墨墨', orderId: 'A1', productName: '墨墨' }
const letter = ['A1', '墨墨', '抖音', '淘宝', '小满', '88', 'a@b.c', '']

test.each<[string, unknown[], string]>([
  ['accountLogin', [{ mail: 'a@b.c', password: 'x y' }], 'account-login|--opts_json|{"mail":"a@b.c","password":"x y"}'],
  ['accountMe', [], 'account-me'],
  ['accountWebviewTicket', [{}], 'account-webview-ticket|--opts_json|{}'],
  ['shopGetProducts', [], 'shop-list|--vts|/vts'],
  ['shopGetProductDetail', [12], 'shop-detail|--vts|/vts|--product_id|12'],
  [
    'shopInitPayment',
    [order],
    'shop-init-payment|--vts|/vts|--product_id|12|--payment_method|alipay|--platform|other|--user_email|a@b.c|--streamer_name||--streamer_id|1|--party_name|',
  ],
  ['shopCheckPayment', ['t'], 'shop-check-payment|--vts|/vts|--session_token|t'],
  [
    'shopDownloadModel',
    [{ ...purchase, isDouyin: true }],
    'shop-download|--vts|/vts|--product_id|12|--character|墨墨|--order_id|A1|--product_name|墨墨|--is_douyin',
  ],
  [
    'shopDownloadModel',
    [{ ...purchase, isDouyin: false }],
    'shop-download|--vts|/vts|--product_id|12|--character|墨墨|--order_id|A1|--product_name|墨墨',
  ],
  ['shopSendEmailCode', ['a@b.c', ''], 'shop-send-code|--vts|/vts|--user_email|a@b.c|--locale|zh-CN'],
  ['shopVerifyEmailCode', ['c', '123'], 'shop-verify-code|--vts|/vts|--captcha_id|c|--code|123'],
  [
    'applyDouyinAuth',
    letter,
    'apply-douyin-auth|--vts|/vts|--order_id|A1|--character|墨墨|--platform|抖音|--wherebuy|淘宝|--streamer_name|小满|--streamer_id|88|--mail|a@b.c|--party_name|',
  ],
  ['verifyDouyinStreamerId', ['88'], 'verify-douyin-streamer-id|--vts|/vts|--streamer_id|88'],
  [
    'verifyDouyinStreamerId',
    ['88', { platform: '抖音', character: 'b', license_id: 'L' }],
    'verify-douyin-streamer-id|--vts|/vts|--streamer_id|88|--license_id|L|--character|b|--platform|抖音',
  ],
  ['getUserInfo', [''], 'get-user-info|--vts|/vts'],
  ['getUserInfo', ['/other'], 'get-user-info|--vts|/other'],
  ['freeModelList', [], 'free-list'],
  ['freeModelDownload', [{ campaignId: 3 }], 'free-download|--vts|/vts|--campaign_id|3'],
])('the request %s with %j starts its backend command', async (request, given, expected) => {
  expect(await ask(request, ...given)).toMatchObject({ answer: { success: true } })
  const { command, items } = script.starts.findLast(({ event }) => event === 'start') ?? {}
  expect([command, ...(items ?? [])].join('|')).toBe(expected)
})

test('commands of the web services also run while no VTube Studio folder is known', async () => {
  Object.assign(shared.state, { currentVtsRoot: null })
  await ask('shopGetProducts')
  expect(script.starts.findLast(({ event }) => event === 'start')?.items).toEqual([])
})

test.each<[string, unknown[], object]>([
  ['accountMe', [], { failure: 'broken' }],
  ['shopGetProducts', [], { answer: { success: false, error: 'broken' } }],
  ['shopGetPurchases', [], { answer: { success: false, error: 'broken', purchases: [] } }],
  ['shopCheckPayment', ['t'], { answer: { success: false, error: 'broken', status: 'error' } }],
  ['shopInitPayment', [], { answer: { success: false, error: expect.any(String) } }],
  ['freeModelList', [], { answer: { success: false, error: 'broken', campaigns: [] } }],
  ['getAuthRecordsByOrder', ['A1'], { answer: [] }],
  ['verifyDouyinStreamerId', ['1'], { answer: { blocking: false, code: 'PROVIDER_ERROR', message: 'broken' } }],
])('the page gets the agreed answer to %s when the backend breaks', async (request, given, expected) => {
  const broken = { lines: [], errors: 'broken', exitCode: 1 }
  const commands = ['account-me', 'shop-list', 'shop-purchases', 'shop-check-payment', 'shop-init-payment', 'free-list']
  const all = [...commands, 'get-auth-records', 'verify-douyin-streamer-id']
  script.answer(Object.fromEntries(all.map(command => [command, broken])))
  expect(await ask(request, ...given)).toMatchObject(expected)
})

test.each([
  ['a folder', '.', true],
  ['a file, which the system would run', 'package.json', false],
  ['what is not there', 'missing', false],
  ['a folder that nothing opens', 'app', false],
])('"open folder" opens folders alone: %s', async (_case, place, success) => {
  const opened: string[] = []
  const openPath = async (folder: string) => {
    if (folder === 'app') throw new Error('No program could open it')
    opened.push(folder)
  }
  shared.state.shell = { openPath } as never
  expect(await ask('openFolder', place)).toMatchObject({ answer: { success } })
  expect(opened).toEqual(success ? [place] : [])
})

async function ask(name: string, ...args: unknown[]): Promise<unknown> {
  return JSON.parse(await host.answerRequest(JSON.stringify({ id: 1, name, args })))
}
