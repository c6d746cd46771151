/*
 * Turns the backend's answer about a virtual drive that didn't start into the content of a dialog.
 * The `reason` in the answer decides: the Dokan reasons get fixed texts from `DOKAN_TEXT`, and
 * others get the error and suggestion that came with the answer. Building the guidance starts
 * nothing. An action is only stored as `help.run`, and it does its work when the dialog's owner
 * calls it with the page.
 */
import { textOf } from '../../../../shared/records.ts'
import type { AnyAnswer } from '../../../../shared/results.ts'
import type { ChoiceDialog } from '../../components/choice-dialog.ts'
import type { Language } from '../../config/features.ts'
import { pageObjects } from '../../js/page-objects.ts'
import { i18n } from '../../services/i18n.ts'
import { repairDokan, showInstalledApps } from './dokan-help.ts'
import { DOKAN_TEXT } from './dokan-texts.ts'
import { textInLanguage } from './failure-language.ts'
import type { LaunchPage } from './launch-page.ts'
import { withAdvice } from './message-paragraphs.ts'

/** Explains why the virtual drive didn't start, and what the launcher can do about it. */
export interface Guidance extends Pick<ChoiceDialog<never>, 'art' | 'title' | 'paragraphs'> {
  /**
   * Absent when the launcher has no action to offer, as when only a restart of Windows helps.
   */
  readonly help?: Help
}

interface Help {
  readonly text: string
  /** `link`: shown at the end of the last paragraph. */
  readonly look: 'button' | 'link'
  /**
   * Only the Dokan repair uses `page`, to show its progress; the other actions ignore it. A caller
   * must allow for `undefined` instead of a promise.
   */
  run(page: LaunchPage): Promise<unknown> | undefined
}

export function guidanceFor(result: AnyAnswer, language: Language): Guidance {
  const text = DOKAN_TEXT[language]
  switch (result.reason) {
    // The installer's path is kept for the case that the repair fails: `repairDokan` shows it
    // below the error text, and falls back to the path in its own result if this one is empty.
    case 'dokan_not_installed':
      return {
        art: 'spot-plug.svg',
        title: text.titleMissing,
        paragraphs: withAdvice(text.missing, 3),
        help: { text: text.install, look: 'button', run: page => repairDokan(page, text, textOf(result.dokan_setup)) },
      }
    // Both reasons lead to the same advice. The button only opens the Windows list of apps,
    // because removing the old driver is left to the user.
    case 'dokan_incompatible':
    case 'dokan_version_incompatible':
      return {
        art: 'spot-plug.svg',
        title: text.titleOld,
        paragraphs: withAdvice(text.old, 2),
        help: { text: text.openApps, look: 'button', run: () => showInstalledApps(text) },
      }
    case 'dokan_reboot_required':
      return { art: 'spot-restart.svg', title: text.titleReboot, paragraphs: withAdvice(text.reboot, 3) }
    // An answer without a `reason` ends up here too.
    default:
      return genericGuidance(result, language)
  }
}

/** Shows the reason and the advice that the backend has sent. */
function genericGuidance(result: AnyAnswer, language: Language): Guidance {
  const { failed, because } = driveTexts[language]
  const advice = textInLanguage(result, 'suggestion', language)
  // The prefix is never empty, so the first paragraph always stays and the filter can only drop
  // missing advice. In English, the error "X" with the advice "Y" gives "Reason: X" and "Y";
  // without advice, "Reason: X" stands alone.
  const paragraphs = [because + textInLanguage(result, 'error', language), advice].filter(Boolean)
  return { art: 'spot-drive.svg', title: failed, paragraphs, help: linkFor(result) }
}

/**
 * `because` is joined directly to the error, so each text brings its own separator: the English
 * one ends with a space, while the full-width colon of the other two needs none.
 */
const driveTexts = {
  'zh-CN': { failed: 'VFS 虚拟文件系统启动失败', because: '原因：' },
  'en-US': { failed: 'VFS Virtual File System Failed to Start', because: 'Reason: ' },
  'ja-JP': { failed: 'VFS 仮想ファイルシステムを起動できませんでした', because: '理由：' },
} as const

/**
 * Offers a link for those reasons that a setting or dialog of the launcher can deal with. The link
 * goes at the end of the last paragraph, which is the advice if there is any and otherwise the
 * reason.
 */
function linkFor({ reason }: AnyAnswer): Help | undefined {
  if (reason === 'drive_letter_in_use' || reason === 'used_by_other_vts') {
    return { text: i18n.t('settings.pageTitle'), look: 'link', run: showDriveSetting }
  }
  if (reason === 'links_refused') {
    // The arrow function delays the access to `pageObjects.app` until the user follows the link.
    return { text: i18n.t('launch.slowMode'), look: 'link', run: () => pageObjects.app.showSlowModeDialog() }
  }
  return undefined
}

async function showDriveSetting(): Promise<void> {
  // The switch has to finish before the field is looked up, since the settings page may not be in
  // the document earlier. If the field is not found, the page still opens and the focus is left
  // alone.
  await pageObjects.app.switchPage('settings')
  document.querySelector<HTMLElement>('#setting-virtual-drive')?.focus()
}
