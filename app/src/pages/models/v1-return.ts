import { textOf } from '../../../../shared/records.ts'
import { showChoices } from '../../components/choice-dialog.ts'
import { i18n } from '../../services/i18n.ts'
import { readStored, removeStored, writeStored } from '../../services/stored-json.ts'

/**
 * Path of the backup with changes to models that are missing because the user has switched to the V1 launcher. Earlier
 * versions stored 1.
 */
const storageKey = 'models_reset_for_v1'

/** True when the user need not be asked before the next start of the launcher. */
let isSettled = false

/**
 * Call this when the models were reset for the V1 launcher, and had changes that can be restored. The backup of an
 * earlier switch stays: restoring it restores the later one, too.
 */
export function noteResetForV1(backup: string): void {
  if (resetForV1() === '') writeStored(storageKey, backup)
  isSettled = true
}

export function canRestoreAfterV1(): boolean {
  return readStored(storageKey) !== null
}

/** Returns the path of the backup to restore; empty when there is none. */
export function resetForV1(): string {
  return textOf(readStored(storageKey))
}

/** Call this when the user has restored the models, or wants to keep them as they are. */
export function forgetResetForV1(): void {
  if (canRestoreAfterV1()) removeStored(storageKey)
}

interface RestoringPage {
  restorePreviousModels(options: { readonly skipConfirmation: boolean }): Promise<void>
}

/** Offers to restore the models when the user is back from the V1 launcher. */
export async function offerToRestoreAfterV1(page: RestoringPage): Promise<void> {
  if (isSettled || !canRestoreAfterV1()) return
  isSettled = true
  const answer = await showChoices<'keep' | 'restore'>(() => ({
    art: 'spot-launchers.svg',
    title: i18n.t('models.afterV1.title'),
    paragraphs: ['models.afterV1.why', 'models.afterV1.closesVts', 'models.afterV1.later'].map(key => i18n.t(key)),
    choices: [
      { answer: 'keep', text: i18n.t('models.afterV1.keep'), look: 'btn-ghost' },
      { answer: 'restore', text: i18n.t('models.afterV1.restore'), look: 'btn-primary' },
    ],
  }))
  if (answer === 'keep') forgetResetForV1()
  if (answer === 'restore') await page.restorePreviousModels({ skipConfirmation: true })
}
