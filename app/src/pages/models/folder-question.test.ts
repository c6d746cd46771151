import { expect, test, vi } from 'vitest'
import type { ModelsPage } from './models-page.ts'
import { modelsUpdateVtsPathDisplay } from './models-state.ts'

await vi.hoisted(() => import('../../services/fake-bridge.ts'))
const closed = vi.hoisted(() => vi.fn())
vi.mock('../../utils/toast.ts', () => ({ closeToasts: closed }))

test('a message that asks for a folder goes as soon as there is one', () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const elements = { vtsPathDisplay: {} } as ModelsPage['elements']
  modelsUpdateVtsPathDisplay({ vtsPath: null, elements })
  expect(closed).not.toHaveBeenCalled()
  modelsUpdateVtsPathDisplay({ vtsPath: 'D:\\VTS', elements })
  expect(closed).toHaveBeenCalledWith('models.pleaseSetVts')
})
