import { expect, test } from 'vitest'
import type { ModelCatalogEntry } from '../../../bridge/models.ts'
import { modelEntry } from './fake-models.ts'
import {
  afterDirectSwitch,
  causeOf,
  findModelAgain,
  isFinalAnswer,
  isWorthAnotherStart,
  modelNameOfProduct,
  modelsLaunchDisplayName,
  modelsNameMatches,
  namesToTry,
  nameToReset,
  shouldPrepareEncryptedRuntime,
  stopsLaunch,
} from './launch-decisions.ts'
import { findLiveEntry } from './live-model.ts'

const ok = { success: true }
const notListed = { success: false, code: 'MODEL_NOT_AVAILABLE_IN_VTS' }
const refused = { success: false, error: 'The user said no' }

test.each([
  [ok, 'plain', true, true, 'finish'],
  [ok, 'plain', true, false, 'prepare the others'],
  [ok, 'plain', false, false, 'prepare the others'],
  [ok, 'encrypted', true, false, 'finish'],
  [notListed, 'plain', true, true, 'prepare the model'],
  [notListed, 'encrypted', true, false, 'prepare the model'],
  [notListed, 'plain', false, false, 'give up'],
  [refused, 'encrypted', true, false, 'give up'],
] as const)(
  'after the answer %j: a %s model, encrypted ones there: %s, prepared: %s → %s',
  (switched, sourceType, hasEncryptedModels, isPrepared, expected) => {
    expect(afterDirectSwitch({ switched, sourceType, hasEncryptedModels, isPrepared })).toBe(expected)
  },
)

/** What each failure code of a start means for the next steps of the launch. */
test.each([
  ['DECRYPT_FAILED', 'damaged files', true, false, false],
  ['DAT_CORRUPTED', 'damaged files', true, false, false],
  ['ALL_DAT_CORRUPTED', 'damaged files', false, false, false],
  ['PROJECTION_FILE_IN_USE', 'locked file', true, false, false],
  ['VFS_START_FAILED', 'drive', true, false, false],
  ['DOKAN_RUNTIME_NOT_READY', 'drive', true, false, false],
  ['MODEL_NOT_AVAILABLE_IN_VTS', 'unknown', true, true, true],
  ['ENCRYPTED_RUNTIME_NOT_READY', 'unknown', true, true, true],
  ['MODEL_LOAD_REJECTED_BY_VTS', 'unknown', true, false, true],
  ['VTS_API_NOT_READY', 'unknown', true, false, false],
])(
  'the failure %s: cause %s, stops the launch: %s, calls for another start: %s, final: %s',
  (code, cause, stops, again, final) => {
    const result = { success: false, code }
    expect(causeOf(result)).toBe(cause)
    expect([stopsLaunch(result), isWorthAnotherStart(result), isFinalAnswer(result)]).toEqual([stops, again, final])
  },
)

test.each([
  [{ reason: 'dokan_not_installed' }, 'drive'],
  [{ reason: 'dokan_incompatible' }, 'drive'],
  [{ reason: 'dokan_version_incompatible' }, 'drive'],
  [{ reason: 'dokan_reboot_required' }, 'drive'],
  [{ reason: 'no_encrypted_models' }, 'unknown'],
  [{ cancelled: true, code: 'DECRYPT_FAILED' }, 'user'],
])('the cause of a failed start with %j is: %s', (failure, cause) => {
  expect(causeOf({ success: false, ...failure })).toBe(cause)
})

test('neither a success nor the user’s own No stops a launch or calls for another start', () => {
  expect(stopsLaunch(ok) || stopsLaunch({ success: false, cancelled: true })).toBe(false)
  expect(isWorthAnotherStart({ ...notListed, success: true })).toBe(false)
  expect(shouldPrepareEncryptedRuntime({ ...notListed, success: true })).toBe(false)
  expect(shouldPrepareEncryptedRuntime(undefined)).toBe(false)
})

test.each([
  [{ code: 'MODEL_LOAD_REJECTED_BY_VTS' }, true],
  [{ code: 'VTS_API_NOT_READY' }, true],
  [{ error: 'VTS API暂未就绪' }, true],
  [{ message: 'The API of VTS\nis NOT READY' }, true],
  [{ error: '创建符号链接失败' }, true],
  [{ error: 'VTS 未运行' }, false],
  [{ error: 'The user said no' }, false],
])('a failure to load a model prepares the encrypted models for %j: %s', (failure, expected) => {
  expect(shouldPrepareEncryptedRuntime({ success: false, ...failure })).toBe(expected)
})

const mochi = modelEntry('mochi_v2', { source_type: 'encrypted', product_name: '糯米兔', model_name: 'Mochi' })
const copy = modelEntry('mochi', { product_name: 'Mochi', model_name: 'Mochi', id: 'id-of-the-copy' })

test('an encrypted model has a name for its buyer and one for VTube Studio', () => {
  expect(modelNameOfProduct([copy, mochi], '糯米兔')).toBe('Mochi')
  expect(modelNameOfProduct([copy, mochi], 'Mochi')).toBe('Mochi')
  expect(modelsLaunchDisplayName({ models: [mochi] }, '糯米兔', 'Mochi', true)).toBe('Mochi')
  expect(modelsLaunchDisplayName({ models: [mochi] }, '糯米兔', 'Mochi', false)).toBe('糯米兔')
  expect(modelsLaunchDisplayName({ models: [mochi] }, '糯米兔', '', true)).toBe('Mochi')
  const twin = { ...mochi, model_name: 'Mochi 2' }
  expect(modelNameOfProduct([mochi, twin], '糯米兔')).toBe('Mochi')
})

test('the card of the model on stage is found by its id, and by its name only when it has none here', () => {
  expect(findLiveEntry([mochi, copy], { id: 'id-of-the-copy', name: 'Mochi' })).toBe(copy)
  expect(findLiveEntry([copy, mochi], { id: 'id-in-the-drive', name: 'Mochi' })).toBe(mochi)
  expect(findLiveEntry([copy], { id: 'another', name: 'Mochi' })).toBeUndefined()
})

test('a launch tries both names of an encrypted model, but no empty one', () => {
  const names = (productName: string, modelName: string) =>
    namesToTry({ productName, modelName, sourceType: 'encrypted' })
  expect([names('糯米兔', 'Mochi'), names('Inky', 'Inky'), names('', 'Inky')]).toEqual([
    ['糯米兔', 'Mochi'],
    ['Inky', 'Inky'],
    ['Inky'],
  ])
})

test('a name belongs to a model by any of its three names, whatever blanks stand around it', () => {
  const names = [' 糯米兔', 'Mochi ', 'mochi_v2', 'mochi', '', ' ']
  expect(names.map(name => modelsNameMatches(mochi, name))).toEqual([true, true, true, false, false, false])
})

test('a clicked model is found again by its file, then by its name and kind', () => {
  const moved = { ...mochi, path: 'E:\\VTS\\mochi_v2' }
  const namesake = { ...copy, name: mochi.name } as ModelCatalogEntry
  expect(findModelAgain([namesake, moved, mochi], mochi.path, mochi)).toBe(mochi)
  expect(findModelAgain([namesake, moved], mochi.path, mochi)).toBe(moved)
  expect(findModelAgain([namesake, moved], mochi.path)).toBeUndefined()
})

test('a reset affects one model, also when two have the same name in VTube Studio', () => {
  const named = (name: string, model_name: string) => modelEntry(name, { model_name, source_type: 'encrypted' })
  const models = [named('Mochi', 'Mochi'), named('Mochi_v2', 'Mochi'), named('yuzu', 'Yuzu')]
  const names = models.map(({ path, model_name }) => nameToReset(models, path, model_name))
  expect(names).toEqual(['Mochi', 'Mochi_v2', 'Yuzu'])
})
