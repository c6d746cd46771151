/*
 * Runs ensureModelFolder against a fake bridge whose prepared verdict decides what the folder
 * check finds, while the drawing and refreshing methods of the models page are stubbed. The tests
 * compare the returned boolean with the path that the page holds afterwards.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { useTexts } from '../../i18n/use-texts.ts'
import { modelsPage } from '../models/models-page.ts'
import { ensureModelFolder } from './model-folder.ts'

const { bridge } = await vi.hoisted(() => import('../../services/fake-bridge.ts'))
vi.mock('../../utils/toast.ts')

await useTexts('zh-CN')

beforeEach(() => {
  vi.spyOn(modelsPage, '_maybePromptV1V2Coexist').mockImplementation(async () => {})
  vi.spyOn(modelsPage, 'updateVtsPathDisplay').mockImplementation(() => {})
  vi.spyOn(modelsPage, 'renderModelList').mockImplementation(() => {})
  vi.spyOn(modelsPage, 'refreshModels').mockImplementation(async () => undefined)
  modelsPage.vtsPath = 'C:\\VTS'
})

test.each<[string, object, boolean, string | null]>([
  ['is there', { valid: true, path: 'C:\\VTS' }, true, 'C:\\VTS'],
  ['has moved, and the user shows where to', { valid: true, fixed: true, path: 'D:\\VTS' }, true, 'D:\\VTS'],
  ['has gone', { valid: false, cancelled: true }, false, 'C:\\VTS'],
])('before a purchase, the folder of VTube Studio %s', async (_case, verdict, isThere, folder) => {
  bridge.reset({ validateAndFixVtsPath: verdict })
  expect(await ensureModelFolder()).toBe(isThere)
  expect(modelsPage.vtsPath).toBe(folder)
  // Only the folder that has gone may warn, and only once. A folder that has moved is a success:
  // the page takes over the new path without a warning.
  expect(bridge.journal.filter(line => line.startsWith('warning'))).toHaveLength(isThere ? 0 : 1)
})

test('the shop asks for a missing folder of VTube Studio, once for a double click', async () => {
  modelsPage.vtsPath = null
  bridge.reset({ validateAndFixVtsPath: { valid: true, path: 'D:\\VTS' } })
  // Both calls wait for the same search and both learn that the folder exists. The second call has
  // made the first one's click outdated, so only one of them may go on to a purchase.
  expect(await Promise.all([ensureModelFolder(), ensureModelFolder()])).toEqual([false, true])
  expect(modelsPage.vtsPath).toBe('D:\\VTS')
})
