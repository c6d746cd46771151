import { expect, test, vi } from 'vitest'

const { bridge } = await vi.hoisted(() => import('../../services/fake-bridge.ts'))

vi.mock('../../utils/toast.ts')

vi.mock('../filing/report-panel.ts', () => ({}))

import { configService } from '../../services/config-service.ts'
import { DouyinPage } from './letters-page.ts'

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
