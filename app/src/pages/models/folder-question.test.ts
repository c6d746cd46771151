import { expect, test, vi } from 'vitest'

await vi.hoisted(() => import('../../services/fake-bridge.ts'))
const closed = vi.hoisted(() => vi.fn())
vi.mock('../../utils/toast.ts', () => ({ closeToasts: closed }))

import { modelsPage } from './models-page.ts'

test('the message that asks for the folder of VTube Studio goes as soon as one is chosen', () => {
  modelsPage.updateVtsPathDisplay()
  expect(closed).not.toHaveBeenCalled()
  modelsPage.vtsPath = 'D:\\VTS'
  modelsPage.updateVtsPathDisplay()
  expect(closed).toHaveBeenCalledWith('models.pleaseSetVts')
})
