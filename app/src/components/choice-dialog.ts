import { html, nothing, type TemplateResult } from 'lit-html'
import { type Modal, type ModalOptions, showModal } from './modal.ts'

export interface ChoiceDialog<Answer> {
  /** The drawing that tells from afar which message this is; a file of the assets. */
  readonly art: string
  readonly look?: 'is-warning' | 'is-error'
  /** Stands above the message, such as what went well before. */
  readonly head?: TemplateResult
  readonly title: string
  /** The first paragraph says the title again and takes its place. */
  readonly isTitleRepeated?: boolean
  readonly paragraphs: readonly (string | TemplateResult)[]
  /** From left to right. */
  readonly choices: readonly Choice<Answer>[]
  /** What Enter stands for while no button has the focus. */
  readonly enter?: Answer
}

export interface Choice<Answer> {
  readonly answer: Answer
  readonly text: string
  readonly look: 'btn-primary' | 'btn-danger' | 'btn-outline' | 'btn-ghost' | 'dialog-close' | ''
}

/** Asks with a drawing. Undefined when the user backs out. */
export function showChoices<Answer>(
  describe: (dialog: Modal<Answer>) => ChoiceDialog<Answer>,
  closedBy: ModalOptions<Answer>['closedBy'] = 'any',
): Promise<Answer | undefined> {
  return showModal<Answer>({ closedBy, content: dialog => choiceBox(dialog, describe(dialog)) })
}

function choiceBox<Answer>(dialog: Modal<Answer>, box: ChoiceDialog<Answer>): TemplateResult {
  const press = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || box.enter === undefined || event.target instanceof HTMLButtonElement) return
    event.preventDefault()
    dialog.close(box.enter)
  }
  return html`
    <div class="dialog ${box.look ?? ''}" tabindex="-1" @keydown=${press}>
      ${box.head ?? nothing}
      <img class="dialog-art" src="assets/${box.art}" alt="" />
      <h2 class="dialog-title ${box.isTitleRepeated ? 'visually-hidden' : ''}">${box.title}</h2>
      <div class="dialog-content">
        ${box.paragraphs.map(paragraph => html`<p class="dialog-message">${paragraph}</p>`)}
      </div>
      <div class="dialog-buttons">${box.choices.map(choice => choiceButton(dialog, choice))}</div>
    </div>
  `
}

/** The cross in the corner keeps its name for the keyboard. */
function choiceButton<Answer>(dialog: Modal<Answer>, { answer, text, look }: Choice<Answer>): TemplateResult {
  const isCross = look === 'dialog-close'
  return html`
    <button class="btn ${isCross ? 'btn-ghost dialog-close' : look}" type="button" title=${isCross ? text : nothing}
      @click=${() => dialog.close(answer)}>${text}</button>
  `
}
