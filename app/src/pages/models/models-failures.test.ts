import { beforeEach, describe, expect, test, vi } from 'vitest'
import { type ChoiceDialog, showChoices } from '../../components/choice-dialog.ts'
import type { Modal } from '../../components/modal.ts'
import { features } from '../../config/features.ts'
import { i18n } from '../../services/i18n.ts'
import { DOKAN_TEXT } from './dokan-texts.ts'
import { guidanceFor } from './drive-guidance.ts'
import type { LaunchPage } from './launch-page.ts'
import { modelsShowVfsFailureDialog } from './models-failures.ts'
import { modelsPage } from './models-page.ts'
import './page-names.ts'
import { modelsPromptV1V2Coexist } from './v1-coexistence.ts'
import { switchToV1 } from './v1-switch.ts'

/**
 * `vi.hoisted` runs ahead of the static imports, so the fake bridge is in place before the modules
 * under test are loaded.
 */
const { bridge } = await vi.hoisted(() => import('../../services/fake-bridge.ts'))
const note = (kind: string) => (text: string) => void bridge.journal.push(`${kind} ${text}`)

// Does nothing by itself; `press` gives it its behaviour. A test that opens a dialog without
// calling `press` gets undefined, like a dialog without an answer.
vi.mock('../../components/choice-dialog.ts', () => ({ showChoices: vi.fn() }))
vi.mock('../../utils/loading-overlay.ts', () => ({ showLoading: () => {}, hideLoading: () => {} }))
vi.mock('../../utils/toast.ts')

/**
 * The cast hides that this is only part of a page. Code that comes to use another member finds it
 * undefined here.
 */
const page = { vtsPath: 'D:\\VTS', showProgress() {}, hideProgress() {} } as unknown as LaunchPage
const text = DOKAN_TEXT['en-US']

/** Clicks the button with this text in each dialog, and adds the dialog's title to the journal. */
function press(...buttons: readonly string[]): void {
  // A copy, because each dialog takes one button off the front. When none is left, or the dialog
  // has no such button, the answer is undefined.
  const left = [...buttons]
  vi.mocked(showChoices).mockImplementation(async describe => {
    const dialog: ChoiceDialog<unknown> = describe({} as Modal<unknown>)
    bridge.journal.push(dialog.title)
    const button = left.shift()
    return dialog.choices.find(choice => choice.text === button)?.answer as never
  })
}

beforeEach(() => {
  const done = { success: true }
  // The way to V1 succeeds at every step by default, so a test names only the answers that differ.
  bridge.reset({ fetchV1Launcher: done, resetAll: done, switchToV1Launcher: done })
  vi.spyOn(i18n, 'getLanguage').mockReturnValue('en-US')
  vi.spyOn(features, 'isGlobal').mockReturnValue(true)
})

test.each([
  ['dokan_not_installed', 'Dokan is required', 'Install Dokan'],
  ['dokan_incompatible', 'Incompatible Dokan version', 'Open Installed apps'],
  ['dokan_version_incompatible', 'Incompatible Dokan version', 'Open Installed apps'],
  ['dokan_reboot_required', 'Restart Windows', undefined],
  ['drive_start_failed', 'VFS Virtual File System Failed to Start', undefined],
  [undefined, 'VFS Virtual File System Failed to Start', undefined],
])('a drive that fails with %s is explained as "%s", with the button "%s"', (reason, title, help) => {
  // The code is the same in each row, so the reason alone makes the difference. An undefined
  // button means that there is no help to offer.
  const guidance = guidanceFor({ success: false, code: 'DOKAN_RUNTIME_NOT_READY', reason }, 'en-US')
  expect([guidance.title, guidance.help?.text]).toEqual([title, help])
})

test.each([
  ['zh-CN', ['VFS 虚拟文件系统启动失败', '原因：盘符', '换']],
  ['en-US', ['VFS Virtual File System Failed to Start', 'Reason: letter', 'change']],
  ['ja-JP', ['VFS 仮想ファイルシステムを起動できませんでした', '理由：letter', '変更']],
] as const)('an unknown failure of the drive is shown in the words of the backend in %s', (language, told) => {
  // There is no `error_ja`, so the Japanese row expects the English "letter", while the advice
  // does come in Japanese.
  const result = { success: false, error: '盘符', error_en: 'letter', suggestion: '换', suggestion_en: 'change' }
  const { title, paragraphs } = guidanceFor({ ...result, suggestion_ja: '変更' }, language)
  expect([title, ...paragraphs]).toEqual(told)
})

test('Japanese advice on the drive begins with its whole first word', () => {
  const { paragraphs } = guidanceFor({ success: false, reason: 'dokan_incompatible' }, 'ja-JP')
  // The `^` matters: a text that lost its opening bracket or first characters would fail.
  expect(paragraphs[1]).toMatch(/^「インストールされているアプリ」を開き/)
})

describe('installing the driver of the drive', () => {
  const failed = 'Dokan could not be installed automatically. Run the bundled DokanSetup.exe or use V1 temporarily.'

  // In the failing rows, the path from the launch result, `D:\b.exe`, wins over the installer's
  // own `setupPath`, which is used when the former is empty. With an Error there is no path at
  // all, so the message has no second line, and "gone" is not shown.
  test.each([
    [{ status: 'completed' }, '', `success ${text.installed}`],
    [{ status: 'runtime_changed_retry' }, '', `success ${text.installed}`],
    [{ status: 'reboot_required' }, '', `warning ${text.reboot}`],
    [{ status: 'visible_installer_opened' }, '', `warning ${text.installerOpened}`],
    [{ status: 'failed', setupPath: 'C:\\a.exe' }, 'D:\\b.exe', `error ${failed}\nD:\\b.exe`],
    [{ status: 'setup_missing', setupPath: 'C:\\a.exe' }, '', `error ${failed}\nC:\\a.exe`],
    [new Error('gone'), '', `error ${failed}`],
  ])('shows the result when the installer ends with %j', async (answer, dokan_setup, told) => {
    bridge.answers.repairMissingDokan = answer
    press('Install Dokan')
    await modelsShowVfsFailureDialog(page, { success: false, reason: 'dokan_not_installed', dokan_setup }, true)
    expect(bridge.journal).toEqual(['Dokan is required', 'repairMissingDokan', told])
  })
})

// The order protects the models: V1 is fetched before anything is reset, and started only after
// the reset has succeeded. The rows let each step fail in turn and expect the later ones to be
// absent.
describe('the previous launcher', () => {
  test.each<[string, Record<string, unknown>, string[]]>([
    ['takes over', {}, ['fetchV1Launcher', 'resetAll', 'switchToV1Launcher', 'success V1 launcher started']],
    [
      'cannot be had: the models keep all they have',
      { fetchV1Launcher: { success: false, error: 'No connection', folderPath: 'D:\\VTS' } },
      ['fetchV1Launcher', 'error No connection'],
    ],
    [
      'waits while the models cannot be given back',
      { resetAll: { success: false, error: '占用', error_en: 'in use' } },
      ['fetchV1Launcher', 'resetAll', `error ${text.v1ResetFailed}in use`],
    ],
    [
      'could not be started: the user may look for himself, and has his models back',
      {
        resetAll: { success: true, recovery_backup: 'D:\\backup' },
        switchToV1Launcher: { success: false, error: 'refused', folderPath: 'D:\\VTS' },
      },
      [
        ...['fetchV1Launcher', 'resetAll', 'switchToV1Launcher'],
        ...[text.v1ConfirmTitle, 'openFolder', text.v1ConfirmTitle, 'models restored'],
      ],
    ],
    [
      'could not be started, and no model had changes to restore',
      { switchToV1Launcher: { success: false, error: 'refused', folderPath: 'D:\\VTS' } },
      [
        ...['fetchV1Launcher', 'resetAll', 'switchToV1Launcher'],
        ...[text.v1ConfirmTitle, 'openFolder', text.v1ConfirmTitle],
      ],
    ],
  ])('%s', async (_case, answers, journal) => {
    // Laid over the defaults from `beforeEach`, so an empty object leaves every step successful.
    Object.assign(bridge.answers, answers)
    // The first button agrees to the change. The other two are for the dialog after a failed
    // start, which has the same title and comes back once the folder is opened. Without a
    // `recovery_backup` it has no "Restore models", so that click finds nothing and no restoring
    // follows.
    press('Reset and download V1', 'Open program folder', 'Restore models')
    vi.spyOn(modelsPage, 'restorePreviousModels').mockImplementation(async () => note('models')('restored'))
    await switchToV1(page, true)
    expect(bridge.journal).toEqual([text.v1ConfirmTitle, ...journal])
  })

  test('is not asked for without a folder or without consent', async () => {
    // The call without a folder ends in a warning before any dialog, so this one button is still
    // there for the second call.
    press('Later')
    await switchToV1({ vtsPath: null }, true)
    await switchToV1(page, true)
    expect(bridge.journal).toEqual([`warning ${text.setVts}`, text.v1ConfirmTitle])
  })

  test.each([
    ['Use V2', [text.coexistTitle], false],
    ['Never ask again', [text.coexistTitle], false],
    [
      'Use V1',
      [text.coexistTitle, text.coexistV1ConfirmTitle, 'fetchV1Launcher', 'resetAll', 'switchToV1Launcher'],
      true,
    ],
  ])('lies beside VTube Studio: %s', async (button, journal, switched) => {
    bridge.answers.checkV1LauncherExists = { exists: true, path: 'D:\\VTS\\launcher.exe' }
    // "Switch" is used up only after "Use V1", which asks for a second confirmation.
    press(button, 'Switch')
    const prompted = { vtsPath: 'D:\\VTS', _v1v2PromptShown: false }
    expect(await modelsPromptV1V2Coexist(prompted)).toBe(switched)
    // The same page object goes in twice. The journal below allows a single
    // `checkV1LauncherExists`, so the second call has to return before it asks the bridge.
    expect(await modelsPromptV1V2Coexist(prompted)).toBe(false)
    // The success message of a completed switch is left out, so that the rows list just the calls
    // and titles.
    expect(bridge.journal.filter(entry => !entry.startsWith('success'))).toEqual(['checkV1LauncherExists', ...journal])
    // Only "Never ask again" is remembered beyond the page. The row after it expects null, so the
    // storage has to be empty again between tests.
    expect(localStorage.getItem('tvr_v1v2_coexist_dismissed_v1')).toBe(button === 'Never ask again' ? '1' : null)
  })
})
