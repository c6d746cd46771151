import { type Choice, showChoices } from '../../components/choice-dialog.ts'
import { i18n } from '../../services/i18n.ts'

interface QuestionStyle {
  readonly art: string
  /** Style of the button that agrees. */
  readonly look?: Choice<boolean>['look']
}

/** Asks a question about the package store. The first line of the text is the title. */
export async function confirmStoreChange(text: string, { art, look = 'btn-primary' }: QuestionStyle): Promise<boolean> {
  const [title = '', ...others] = text.split('\n')
  const further = others.join('\n').trim()
  const describe = () => ({
    art,
    title,
    paragraphs: further ? [further] : [],
    choices: [
      { answer: false, text: i18n.t('dialog.cancel'), look: 'btn-ghost' },
      { answer: true, text: i18n.t('dialog.ok'), look },
    ] as const,
  })
  return (await showChoices<boolean>(describe, 'escape')) === true
}
