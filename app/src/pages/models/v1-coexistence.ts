/*
 * Looks for an installed V1 launcher and lets the user choose between it and this one. A flag on
 * the page limits the question to once per start, and a stored value ends it for good. Choosing V1
 * leads to a second question, and only then does `switchToV1` take over.
 */
import { showChoices } from '../../components/choice-dialog.ts'
import { features } from '../../config/features.ts'
import { apiService } from '../../services/api-service.ts'
import { readStored, writeStored } from '../../services/stored-json.ts'
import { DOKAN_TEXT, type DokanText } from './dokan-texts.ts'
import { modelsFailureLanguage } from './failure-language.ts'
import { paragraphsOf } from './message-paragraphs.ts'
import { switchToV1 } from './v1-switch.ts'

const dismissedKey = 'tvr_v1v2_coexist_dismissed_v1'

/** `_v1v2PromptShown` prevents a second question before the next start. */
export interface PromptedPage {
  readonly vtsPath: string | null
  _v1v2PromptShown: boolean
}

/** Asks which launcher to use when the V1 launcher is also installed. True when the user switched to V1. */
export async function modelsPromptV1V2Coexist(page: PromptedPage): Promise<boolean> {
  if (!page.vtsPath || page._v1v2PromptShown || readStored(dismissedKey) === 1) return false
  // Set before the first `await`, so that a second call during the search returns at once. It
  // stays set when no launcher is found, which also saves a repeated search.
  page._v1v2PromptShown = true
  const program = await findV1Launcher(page.vtsPath)
  if (program === null) return false
  const isGlobal = features.isGlobal()
  const text = DOKAN_TEXT[modelsFailureLanguage(isGlobal)]
  const answer = await askForLauncher(text, program)
  if (answer === 'never ask') writeStored(dismissedKey, 1)
  // Closing the dialog has the same effect as choosing V2: nothing changes, and the next start may
  // ask again.
  if (answer !== 'V1' || !(await confirmV1(text))) return false
  // `confirmV1` has just asked, so the question inside `switchToV1` is skipped.
  await switchToV1(page, isGlobal, text, { skipConfirm: true })
  return true
}

/**
 * Null means that there is no V1 launcher. One that exists without a known path gives an empty
 * string, which still leads to the question.
 */
async function findV1Launcher(folder: string): Promise<string | null> {
  const { exists, path = '' } = await apiService.checkV1LauncherExists(folder)
  return exists ? path : null
}

/** Asks which launcher to use. V2 is the main button, since it changes nothing. */
function askForLauncher(text: DokanText, program: string): Promise<'V1' | 'V2' | 'never ask' | undefined> {
  // The path is inserted through a function because `replace` would interpret `$` sequences in a
  // plain replacement string, and a Windows path may contain `$`.
  return showChoices(() => ({
    art: 'spot-launchers.svg',
    title: text.coexistTitle,
    paragraphs: paragraphsOf(text.coexistMessage.replace('{path}', () => program)),
    choices: [
      { answer: 'V2', text: text.coexistUseV2, look: 'btn-primary' },
      { answer: 'never ask', text: text.coexistNeverAsk, look: 'btn-ghost' },
      { answer: 'V1', text: text.coexistUseV1, look: '' },
    ],
  }))
}

async function confirmV1(text: DokanText): Promise<boolean> {
  const answer = await showChoices<boolean>(() => ({
    art: 'spot-launchers.svg',
    title: text.coexistV1ConfirmTitle,
    paragraphs: paragraphsOf(text.coexistV1Confirm),
    choices: [
      { answer: false, text: text.later, look: 'btn-ghost' },
      { answer: true, text: text.coexistV1ConfirmAction, look: 'btn-primary' },
    ],
  }))
  // A dialog closed without a choice doesn't count as consent.
  return answer === true
}
