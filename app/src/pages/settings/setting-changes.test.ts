/*
 * Checks that a changed setting reaches the main process, the launcher's own store and the Windows
 * startup registration, and that the user is told when one of them fails. The tests call the real
 * setting functions against a fake bridge and a mocked renewal. The journal of the bridge holds
 * bridge calls and toasts in one list, so comparing it also checks their order. Each test starts
 * from drive O with autostart on.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { configService } from '../../services/config-service.ts'
import { i18n } from '../../services/i18n.ts'

/**
 * vi.hoisted runs before the static imports, so the fake bridge exists by the time configService
 * is loaded.
 */
const { bridge } = await vi.hoisted(() => import('../../services/fake-bridge.ts'))
const startup = vi.hoisted(() => ({ renew: vi.fn(async () => {}) }))

Object.assign(globalThis, { globalModelOnboarding: { setRuntimeAutostart: startup.renew } })
vi.mock('../../utils/toast.ts')

const { changeVirtualDrive, syncVirtualDrive } = await import('./virtual-drive-setting.ts')
const { setPlainTextureFiles } = await import('./setting-changes.ts')
const { storeVtsFolder } = await import('./windows-startup.ts')
const { modelsPage } = await import('../models/models-page.ts')
const { wholeNumber } = await import('./advanced-settings.ts')

beforeEach(() => {
  bridge.reset()
  startup.renew.mockReset()
  // Translations return their key, so the expected toasts are independent of language and wording.
  vi.spyOn(i18n, 't').mockImplementation(key => key)
  configService.setVirtualDrive('O')
  configService.setRuntimeAutostartEnabled(true)
})

test.each<[string, unknown, string, string[]]>([
  ['is free', { success: true, mount: 'P' }, 'P', []],
  [
    'cannot be used while models are shown through the old one',
    { success: false, code: 'VIRTUAL_DRIVE_RUNTIME_ACTIVE' },
    'O',
    ['error settings.virtualDriveRuntimeActive'],
  ],
  [
    'could not be stored',
    { success: false, code: 'VIRTUAL_DRIVE_SAVE_FAILED' },
    'O',
    ['error settings.virtualDriveChangeFailed'],
  ],
  ['meets no answer', new Error('gone'), 'O', ['error settings.virtualDriveChangeFailed']],
])('the settings page changes the drive letter to one that %s', async (_case, answer, letter, told) => {
  bridge.answers.setVirtualDrive = answer
  await changeVirtualDrive('P')
  expect(configService.getVirtualDrive()).toBe(letter)
  expect(bridge.journal).toEqual(['setVirtualDrive', ...told])
  // The registration is renewed only after an accepted change. A refused letter must leave Windows
  // alone.
  expect(startup.renew).toHaveBeenCalledTimes(letter === 'P' ? 1 : 0)
})

test('a new drive letter stays when the start with Windows keeps the old one, and the user is told', async () => {
  bridge.answers.setVirtualDrive = { success: true, mount: 'P' }
  startup.renew.mockRejectedValue(new Error('denied'))
  await changeVirtualDrive('P')
  expect(configService.getVirtualDrive()).toBe('P')
  expect(bridge.journal).toEqual(['setVirtualDrive', 'warning settings.virtualDriveAutostartRefreshFailed'])
})

test('the drive letter can’t be changed during a launch', async () => {
  // The running work stops the change before the bridge is called, hence the empty journal.
  vi.spyOn(modelsPage, 'namesRunningWork').mockReturnValueOnce(true)
  await changeVirtualDrive('P')
  expect([configService.getVirtualDrive(), bridge.journal]).toEqual(['O', []])
})

test('a new folder of VTube Studio also changes the start with Windows, or the user is told', async () => {
  await storeVtsFolder('E:\\VTS')
  // Storing the same folder again must not renew the registration, so the count stays at 1.
  await storeVtsFolder('E:\\VTS')
  expect(startup.renew).toHaveBeenCalledTimes(1)
  startup.renew.mockRejectedValue(new Error('denied'))
  await storeVtsFolder('F:\\VTS')
  expect(bridge.journal).toEqual(['warning settings.vtsPathAutostartRefreshFailed'])
})

// A letter is taken over only from a successful answer with a usable mount: "m:" becomes M, while
// a failed answer that names M leaves O.
test.each([
  [{ success: true, mount: 'm:' }, 'M'],
  [{ success: false, mount: 'M' }, 'O'],
  [{ success: true, mount: '' }, 'O'],
  [new Error('gone'), 'O'],
])(
  'the settings page takes over the drive letter of the main process only if there is one: %j',
  async (answer, letter) => {
    bridge.answers.getVirtualDrive = answer
    await syncVirtualDrive()
    expect(configService.getVirtualDrive()).toBe(letter)
  },
)

test('Windows starts the runtime with the new settings, if it starts it at all', async () => {
  await setPlainTextureFiles(false)
  startup.renew.mockRejectedValue(new Error('denied'))
  await setPlainTextureFiles(true)
  expect(bridge.journal.at(-1)).toBe('warning settings.autostartRefreshFailed')
  // With autostart off, the third change still reaches the main process but skips the renewal:
  // three bridge calls, two renewals.
  configService.setRuntimeAutostartEnabled(false)
  await setPlainTextureFiles(true)
  expect(bridge.calls).toEqual([
    ['setPlainTextureFiles', false],
    ['setPlainTextureFiles', true],
    ['setPlainTextureFiles', true],
  ])
  expect(startup.renew).toHaveBeenCalledTimes(2)
})

// Fractions are cut off, so 7.9 gives 7. Zero, empty and unreadable input give the fallback, here
// 8.
test.each([
  ['12', 12],
  ['-4', -4],
  ['7.9', 7],
  ['0', 8],
  ['', 8],
  ['x', 8],
])('the settings page reads the number %j as %i', (typed, expected) => {
  expect(wholeNumber(typed, 8)).toBe(expected)
})
