import { html, nothing, type TemplateResult } from 'lit-html'
import { type Modal, type ModalOptions, showModal } from './modal.ts'

export interface ChoiceDialog<Answer> {
  /** File name of an illustration in `assets`. */
  readonly art: string
  readonly look?: 'is-warning' | 'is-error'
  /** Shown above the illustration, such as what succeeded before the failure. */
  readonly head?: TemplateResult
  readonly title: string
  readonly paragraphs: readonly (string | TemplateResult)[]
  readonly choices: readonly Choice<Answer>[]
  /** The answer for the Enter key while no button has the focus. */
  readonly enter?: Answer
}

export interface Choice<Answer> {
  readonly answer: Answer
  readonly text: string
  readonly look: 'btn-primary' | 'btn-danger' | 'btn-outline' | 'btn-ghost' | 'dialog-close' | ''
}

/** Shows a dialog with an illustration and several answers. Undefined when the user cancels. */
export function showChoices<Answer>(
  describe: (dialog: Modal<Answer>) => ChoiceDialog<Answer>,
  closedBy: ModalOptions<Answer>['closedBy'] = 'any',
): Promise<Answer | undefined> {
  return showModal<Answer>({ closedBy, content: dialog => choiceBox(dialog, describe(dialog)) })
}

function choiceBox<Answer>(dialog: Modal<Answer>, box: ChoiceDialog<Answer>): TemplateResult {
  const confirmByEnter = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || box.enter === undefined || event.target instanceof HTMLButtonElement) return
    event.preventDefault()
    dialog.close(box.enter)
  }
  return html`
    <div class="dialog ${box.look ?? ''}" tabindex="-1" @keydown=${confirmByEnter}>
      ${box.head ?? nothing}
      <img class="dialog-art" src="assets/${box.art}" alt="" />
      <h2 class="dialog-title">${box.title}</h2>
      <div class="dialog-content">
        ${box.paragraphs.map(paragraph => html`<p class="dialog-message">${paragraph}</p>`)}
      </div>
      <div class="dialog-buttons">${box.choices.map(choice => choiceButton(dialog, choice))}</div>
    </div>
  `
}

/** The close button in the corner shows only a cross; its text is the tooltip and the accessible name. */
function choiceButton<Answer>(dialog: Modal<Answer>, { answer, text, look }: Choice<Answer>): TemplateResult {
  const isCross = look === 'dialog-close'
  return html`
    <button class="btn ${isCross ? 'btn-ghost dialog-close' : look}" type="button" title=${isCross ? text : nothing}
      @click=${() => dialog.close(answer)}>${text}</button>
  `
}
