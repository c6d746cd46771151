/*
 * Words the dialogs of an update and turns what the user picks into a plain value for the caller.
 * The exported functions hand `showChoices` a function that builds the content, then wait for the
 * answer. A question left without an answer gives the choice that starts nothing: later for a new
 * release, false after a failure. The notice about older settings returns nothing, as it has a
 * single way on.
 */
import type { UpdateDownloadResult } from '../../bridge/update.ts'
import { showChoices } from '../components/choice-dialog.ts'
import { i18n } from '../services/i18n.ts'
import { inUserLanguage } from '../services/user-language.ts'
import { formatRuntimeFallbackSaveTime } from './save-time.ts'
import type { UpdateCheckResult } from './update-checker.ts'

export type UpdateChoice = 'later' | 'manual' | 'auto'

export async function showUpdateChoiceDialog({ latestVersion = '', currentVersion = '' }: UpdateCheckResult) {
  const answer = await showChoices<UpdateChoice>(() => ({
    art: 'spot-parcel.svg',
    title: i18n.t('update.found', { version: latestVersion }),
    paragraphs: [i18n.t('update.current', { version: currentVersion }), i18n.t('update.ways')],
    enter: 'auto',
    choices: [
      { answer: 'later', text: i18n.t('update.later'), look: 'btn-ghost' },
      { answer: 'manual', text: i18n.t('update.inBrowser'), look: 'btn-outline' },
      { answer: 'auto', text: i18n.t('update.automatically'), look: 'btn-primary' },
    ],
  }))
  return answer ?? 'later'
}

/** Warns that model settings may be lost. The update continues in any case. */
export async function showRuntimeUpdateDecisionDialog({ fallbackCache = {} }: UpdateDownloadResult): Promise<void> {
  // The state can be missing or in capitals, so it is brought into the form of the lower-case keys
  // below.
  const state = String(fallbackCache.state ?? '').toLowerCase()
  await showChoices<'continue'>(() => {
    const saved = formatRuntimeFallbackSaveTime(fallbackCache, i18n.getLanguage())
    // Picks the text by state, but only if a time could be read: without one the key is empty,
    // matches no entry, and the undated text is used. Other states than these two end there as
    // well. VERIFIED with a readable time gives the dated text.
    const message = {
      verified: () => i18n.t('update.decision.dated', { saved }),
      partial: () => i18n.t('update.decision.partial', { saved }),
    }[saved ? state : '']
    return {
      art: 'spot-safe.svg',
      look: 'is-warning',
      title: i18n.t('update.decision.title'),
      paragraphs: [message?.() ?? i18n.t('update.decision.undated'), i18n.t('update.decision.rest')],
      choices: [{ answer: 'continue', text: i18n.t('update.decision.continue'), look: 'btn-primary' }],
    }
  }, 'none')
}

/** Says why the update failed. True when the user wants to download the installer in the browser. */
export async function showUpdateFallbackDialog(reason: string, hasClosedVts: boolean): Promise<boolean> {
  const answer = await showChoices<boolean>(() => ({
    art: 'spot-cloud.svg',
    look: 'is-error',
    title: i18n.t('update.failed'),
    paragraphs: [
      reasonText(reason) || i18n.t('update.failedSomehow'),
      ...(hasClosedVts ? [i18n.t('update.vtsClosed')] : []),
      i18n.t('update.byHand'),
    ],
    enter: true,
    choices: [
      { answer: false, text: i18n.t('dialog.close'), look: 'btn-ghost' },
      { answer: true, text: i18n.t('update.inBrowser'), look: 'btn-primary' },
    ],
  }))
  // Closing the dialog without a choice must not open the browser, so a missing answer counts as
  // false.
  return answer === true
}

/** Translations of reasons that the main process sends in English only. */
const runtimeReasons: Readonly<Record<string, () => string>> = {
  'Runtime cache could not be verified': () => i18n.t('update.blocked.notVerified'),
  'Runtime cache verification timed out': () => i18n.t('update.blocked.timedOut'),
  'Runtime could not be safely unmounted': () => i18n.t('update.blocked.mounted'),
}

/**
 * Only the exact English sentence finds its translation here; other reasons go through
 * `inUserLanguage`. `Object.hasOwn` keeps a reason such as toString from finding a member that
 * objects inherit. If the result is empty, the dialog shows its general text.
 */
function reasonText(reason: string): string {
  return Object.hasOwn(runtimeReasons, reason) ? (runtimeReasons[reason]?.() ?? '') : inUserLanguage(reason)
}
