import { beforeEach, expect, test, vi } from 'vitest'
import type { ModelCatalogEntry } from '../../../bridge/models.ts'
import { configService } from '../../services/config-service.ts'
import { i18n } from '../../services/i18n.ts'
import { modelEntry } from '../models/fake-models.ts'

const { bridge } = await vi.hoisted(() => import('../../services/fake-bridge.ts'))
const page = vi.hoisted(() => ({
  models: [] as ModelCatalogEntry[],
  launchResult: undefined as unknown,
  isBusy: false,
  mayRestart: true,
}))

vi.mock('../models/models-page.ts', () => ({
  modelsPage: {
    get models() {
      return page.models
    },
    get isBusy() {
      return page.isBusy
    },
    showProgress: () => bridge.journal.push('progress'),
    hideProgress: () => bridge.journal.push('done'),
    launchModel: async (path: string) => {
      bridge.journal.push(`launch ${path}`)
      return page.launchResult
    },
  },
}))
vi.mock('../control-panel/live/ask-before-restart.ts', () => ({ askBeforeRestart: async () => page.mayRestart }))
vi.mock('../../utils/toast.ts')

const { enableRuntimeAndLaunchModel, setRuntimeAutostart } = await import('./runtime-autostart.ts')
const { pickLightModeLaunchModel } = await import('./launcher-models.ts')

const [mochi, yuzu] = ['Mochi', 'Yuzu'].map(name => modelEntry(name, { source_type: 'encrypted' })) as [
  ModelCatalogEntry,
  ModelCatalogEntry,
]

beforeEach(() => {
  bridge.reset({
    setRuntimeAutostart: { success: true, enabled: true },
    cpGetCurrentModel: { success: false, reason: 'no_model' },
  })
  vi.spyOn(i18n, 't').mockImplementation(key => key)
  configService.setVtsPath('D:\\VTS')
  configService.setRuntimeAutostartEnabled(false)
  configService.setRuntimeAutostartReminderDismissed(false)
  page.models = [mochi, yuzu]
  page.isBusy = false
  page.mayRestart = true
})

const deeds = () => bridge.journal.filter(act => act !== 'cpGetCurrentModel')

test('without a folder nothing is asked of Windows, and a refusal changes no setting', async () => {
  configService.setVtsPath('')
  await expect(setRuntimeAutostart(true)).rejects.toThrow('globalOnboarding.vtsPathRequired')
  expect(bridge.calls).toEqual([])

  configService.setVtsPath('D:\\VTS')
  bridge.answers.setRuntimeAutostart = { success: false, error: 'denied' }
  await expect(enableRuntimeAndLaunchModel()).rejects.toThrow('denied')
  expect(deeds()).toEqual(['progress', 'setRuntimeAutostart', 'done'])
  expect(configService.isRuntimeAutostartEnabled()).toBe(false)
  expect(configService.isRuntimeAutostartReminderDismissed()).toBe(false)
})

test('the switch of Light Mode turns off when the user has switched it off in Windows', async () => {
  configService.setRuntimeAutostartEnabled(true)
  bridge.answers.setRuntimeAutostart = { success: true, enabled: false }
  await setRuntimeAutostart(true, { isRenewal: true })
  expect(configService.isRuntimeAutostartEnabled()).toBe(false)
})

test.each([
  ['a model that came on stage', { success: true }, true],
  ['one that did not', { success: false }, false],
  ['a launch that ended before it began', undefined, false],
])('Light Mode tells the truth about %s', async (_case, result, launched) => {
  page.launchResult = result
  expect(await enableRuntimeAndLaunchModel()).toEqual({ success: true, launched, model: mochi })
  expect(deeds()).toEqual(['progress', 'setRuntimeAutostart', `launch ${mochi.path}`, 'done'])
  expect(configService.isRuntimeAutostartEnabled()).toBe(true)
  expect(configService.isRuntimeAutostartReminderDismissed()).toBe(true)
})

test('a launch or a reset that runs already keeps its progress box', async () => {
  page.isBusy = true
  expect(await enableRuntimeAndLaunchModel()).toEqual({ success: true, launched: false })
  expect(bridge.journal).toEqual(['setRuntimeAutostart'])
  expect(configService.isRuntimeAutostartEnabled()).toBe(true)
})

test('declining the restart of VTube Studio changes nothing', async () => {
  page.mayRestart = false
  expect(await enableRuntimeAndLaunchModel()).toBeNull()
  expect([deeds(), configService.isRuntimeAutostartEnabled()]).toEqual([[], false])
})

test.each([
  ['without encrypted models', [modelEntry('Inky')], { success: false, reason: 'no_model' }],
  ['while one is on stage', [mochi, yuzu], { success: true, model: { modelID: 'y', modelName: 'Yuzu' } }],
])('%s nothing is launched', async (_case, models, onStage) => {
  page.models = models
  bridge.answers.cpGetCurrentModel = onStage
  expect(await enableRuntimeAndLaunchModel()).toEqual({ success: true, launched: false })
  expect(deeds()).toEqual(['progress', 'setRuntimeAutostart', 'done', 'success globalOnboarding.runtimeEnabledHint'])
})

test('the model that was used last is launched, by any of its names', () => {
  const pick = (...recent: string[]) => pickLightModeLaunchModel([mochi, { ...yuzu, product_name: '柚子园丁' }], recent)
  expect(pick()).toBe(mochi)
  expect(pick('gone', ' 柚子园丁 ', 'Mochi')?.name).toBe('Yuzu')
  expect(pick(yuzu.path.toUpperCase())?.name).toBe('Yuzu')
  expect(pickLightModeLaunchModel([{ ...mochi, path: '' }], [])).toBeUndefined()
  expect(pickLightModeLaunchModel([{ ...mochi, corrupted: true }, yuzu], ['Mochi'])).toBe(yuzu)
})
