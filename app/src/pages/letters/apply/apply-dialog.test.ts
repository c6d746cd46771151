import { beforeEach, expect, test, vi } from 'vitest'
import { configService } from '../../../services/config-service.ts'
import { dialogManager } from '../../../utils/dialog-manager.ts'
import { modelEntry } from '../../models/fake-models.ts'
import type { LetterPreset } from '../letter-records.ts'
import { showApplyAuthDialog } from './apply-dialog.ts'

const { bridge } = await vi.hoisted(() => import('../../../services/fake-bridge.ts'))

vi.mock('../../../utils/toast.ts')
vi.mock('../../../utils/dialog-manager.ts', () => ({ dialogManager: { show: vi.fn() } }))
vi.mock('../../../utils/loading-overlay.ts', () => ({ showLoading: () => {}, hideLoading: () => {} }))
vi.mock('../guide/uid-tutorial.ts', () => ({ getDouyinUidTutorial: () => ({ close: () => {} }) }))
vi.mock('../../../js/page-objects.ts', () => ({ pageObjects: { douyinPage: { loadRecords: () => {} } } }))

const sold = (name: string, members: object) => modelEntry(name, { source_type: 'encrypted', ...members })
/** The catalog numbers the second model with the same product name. */
const catalog = [
  sold('Ink', { product_name: '墨染', metadata: { product_name: '墨染' } }),
  sold('Kohaku', { product_name: '琥珀狐 (2)', metadata: { product_name: '琥珀狐' } }),
  sold('Kohaku new', { product_name: '琥珀狐', metadata: { product_name: '琥珀狐' } }),
]
const characters = {
  墨染: { order_id: 'A1', where_buy: '淘宝' },
  琥珀狐: { order_id: 'B2', where_buy: '启动器-商城', earlier_orders: [{ order_id: 'B1', where_buy: 'orvalmart' }] },
}

beforeEach(() => {
  vi.stubGlobal('document', { getElementById: () => null })
  vi.spyOn(configService, 'getVtsPath').mockReturnValue('/vts')
  bridge.reset({ scanModelCatalog: [catalog], getUserInfo: { success: true, user_info: {}, characters } })
  // The user changes nothing
  vi.mocked(dialogManager.show).mockImplementation(async form =>
    Object.fromEntries((form?.fields ?? []).map(({ name, value = '' }) => [name, value])),
  )
})

test.each<[string, LetterPreset, string]>([
  ['its order', { order_id: 'B2' }, '启动器-商城'],
  ['its order, also if the same model was bought again', { order_id: 'B1' }, 'orvalmart'],
  ['its model, if the order is unknown', { order_id: 'B9' }, '启动器-商城'],
  ['the letter itself', { order_id: 'B2', wherebuy: '免费模型激活' }, '免费模型激活'],
])('an edited letter keeps the sales channel of %s', async (_case, letter, channel) => {
  await showApplyAuthDialog({ preset: { character_name: '琥珀狐', platform: 'B站', ...letter } })
  const sent = bridge.calls.find(([name]) => name === 'applyDouyinAuth')
  expect(sent?.slice(1, 5)).toEqual([letter.order_id, '琥珀狐', 'B站', channel])
})

test('a new letter offers each model once, under the name that the letter service knows', async () => {
  await showApplyAuthDialog()
  const [form] = vi.mocked(dialogManager.show).mock.lastCall ?? []
  const models = form?.fields?.find(({ name }) => name === 'character_name')
  expect(models?.options?.map(({ value }) => value)).toEqual(['墨染', '琥珀狐'])
})
