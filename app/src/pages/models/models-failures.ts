import { html, nothing, type TemplateResult } from 'lit-html'
import type { AnyAnswer } from '../../../../shared/results.ts'
import { type Choice, showChoices } from '../../components/choice-dialog.ts'
import { i18n } from '../../services/i18n.ts'
import { DOKAN_TEXT, type DokanText } from './dokan-texts.ts'
import { type Guidance, guidanceFor } from './drive-guidance.ts'
import { modelsFailureLanguage } from './failure-language.ts'
import type { LaunchedModel, LaunchPage } from './launch-page.ts'
import { switchToV1 } from './v1-switch.ts'

/** Explains why the virtual drive is missing, and starts the repair or the V1 launcher if the user chooses that. */
export async function modelsShowVfsFailureDialog(
  page: LaunchPage,
  result: AnyAnswer,
  isGlobal: boolean,
  launched?: LaunchedModel,
): Promise<void> {
  const currentGuidance = () => guidanceFor(result, modelsFailureLanguage(isGlobal))
  const answer = await modelsFailureChoice(currentGuidance, isGlobal, launched)
  if (answer === 'v1') await switchToV1(page, isGlobal)
  if (answer === 'primary') await currentGuidance().help?.run(page)
}

type GuidanceAnswer = 'primary' | 'v1' | 'cancel'

/** `currentGuidance` is called for each rendering, since the language can change while the dialog is open. */
async function modelsFailureChoice(
  currentGuidance: () => Guidance,
  isGlobal: boolean,
  launched: LaunchedModel | undefined,
): Promise<GuidanceAnswer> {
  const answer = await showChoices<GuidanceAnswer>(dialog => {
    const { help, ...guidance } = currentGuidance()
    const link = html`<button class="link" type="button" @click=${() => dialog.close('primary')}>${help?.text}</button>`
    return {
      ...guidance,
      head: launched && loadedModelLine(launched),
      paragraphs: guidance.paragraphs.map((paragraph, index, { length }) =>
        help?.look === 'link' && index === length - 1 ? html`${paragraph} ${link}` : paragraph,
      ),
      choices: choicesOf(help, DOKAN_TEXT[modelsFailureLanguage(isGlobal)]),
    }
  })
  return answer ?? 'cancel'
}

/** If the launcher can't help, "Later" would be shown twice, so the first one becomes the cross in the corner. */
function choicesOf(help: Guidance['help'], text: DokanText): readonly Choice<GuidanceAnswer>[] {
  return help?.look === 'button'
    ? [
        { answer: 'cancel', text: text.later, look: 'btn-ghost' },
        { answer: 'v1', text: text.useV1, look: '' },
        { answer: 'primary', text: help.text, look: 'btn-primary' },
      ]
    : [
        { answer: 'cancel', text: text.later, look: 'dialog-close' },
        { answer: 'v1', text: text.useV1, look: 'btn-ghost' },
        { answer: 'cancel', text: text.later, look: '' },
      ]
}

function loadedModelLine({ name, image }: LaunchedModel): TemplateResult {
  return html`
    <div class="dialog-live">
      ${image ? html`<img src=${image} alt="" />` : nothing}${i18n.t('models.launchSwitched', { model: name })}
      <span class="badge badge-live">${i18n.t('cp.modelLoaded')}</span>
    </div>
  `
}
