/*
 * Shows a dialog with three texts, a checkbox and two choices, and returns at once without it when
 * the number 1 is stored under the key. The checkbox only sets a local variable, and the store is
 * written after the dialog has closed.
 */
import { html } from 'lit-html'
import { showChoices } from '../../../components/choice-dialog.ts'
import { i18n } from '../../../services/i18n.ts'
import { readStored, writeStored } from '../../../services/stored-json.ts'

const VTS_RESTART_NOTICE_KEY = 'tvr_vts_restart_notice_dismissed_v1'

/** VTube Studio is about to go from the screen. True when the user agrees, now or once and for all. */
export async function confirmVtsRestartNotice(): Promise<boolean> {
  if (readStored(VTS_RESTART_NOTICE_KEY) === 1) return true
  let isForGood = false
  // The dialog's answer carries only the chosen button, so the state of the checkbox is kept here
  // at each change.
  const follow = ({ currentTarget }: Event) => {
    isForGood = (currentTarget as HTMLInputElement).checked
  }
  const agrees = await showChoices<boolean>(() => ({
    art: 'spot-restart.svg',
    title: i18n.t('livePresets.vtsRestartTitle'),
    paragraphs: [
      i18n.t('livePresets.vtsRestartBody1'),
      i18n.t('livePresets.vtsRestartBody2'),
      i18n.t('livePresets.vtsRestartBody3'),
      html`<label class="checkbox"><input type="checkbox" @change=${follow} />${i18n.t('livePresets.vtsRestartDontAsk')}</label>`,
    ],
    choices: [
      { answer: false, text: i18n.t('common.cancel'), look: 'btn-ghost' },
      { answer: true, text: i18n.t('livePresets.vtsRestartContinue'), look: 'btn-primary' },
    ],
  }))
  // Cancelling with the box ticked stores nothing, so a refusal is not remembered.
  if (agrees && isForGood) writeStored(VTS_RESTART_NOTICE_KEY, 1)
  // Any answer other than an explicit true counts as a refusal.
  return agrees === true
}
