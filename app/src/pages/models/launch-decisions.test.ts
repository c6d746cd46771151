import { expect, test } from 'vitest'
import { modelEntry } from './fake-bridge.ts'
import { modelNameOfProduct, modelsLaunchDisplayName, shouldPrepareEncryptedRuntime } from './launch-decisions.ts'
import { findLiveEntry } from './live-model.ts'

test.each([
  [{ code: 'MODEL_LOAD_REJECTED_BY_VTS' }, true],
  [{ error: 'VTS API暂未就绪' }, true],
  [{ message: 'The API of VTS\nis NOT READY' }, true],
  [{ error: '创建符号链接失败' }, true],
  [{ error: 'VTS 未运行' }, false],
  [{ error: 'The user said no' }, false],
])('a switch that failed with %j calls for the runtime: %s', (failure, expected) => {
  expect(shouldPrepareEncryptedRuntime({ success: false, ...failure })).toBe(expected)
})

const mochi = modelEntry('mochi_v2', { source_type: 'encrypted', product_name: '糯米兔', model_name: 'Mochi' })
const copy = modelEntry('mochi', { product_name: 'Mochi', model_name: 'Mochi', id: 'id-of-the-copy' })

test('an encrypted model has a name for its buyer and one for VTube Studio', () => {
  expect(modelNameOfProduct([copy, mochi], '糯米兔')).toBe('Mochi')
  expect(modelNameOfProduct([copy, mochi], 'Mochi')).toBe('Mochi')
  expect(modelsLaunchDisplayName({ models: [mochi] }, '糯米兔', 'Mochi', true)).toBe('Mochi')
  expect(modelsLaunchDisplayName({ models: [mochi] }, '糯米兔', 'Mochi', false)).toBe('糯米兔')
})

test('the card of the model on stage is found by its id, and by its name only when it is encrypted', () => {
  expect(findLiveEntry([mochi, copy], { id: 'id-of-the-copy', name: 'Mochi' })).toBe(copy)
  expect(findLiveEntry([copy, mochi], { id: 'id-in-the-drive', name: 'Mochi' })).toBe(mochi)
  expect(findLiveEntry([copy], { id: 'another', name: 'Mochi' })).toBeUndefined()
})
