import { type Choice, showChoices } from '../../components/choice-dialog.ts'
import { i18n } from '../../services/i18n.ts'

interface Drawing {
  readonly art: string
  /** Of the button that agrees. */
  readonly look?: Choice<boolean>['look']
}

/** Asks about the packages on this computer. The first line of the text tells what it is about. */
export async function agreesAboutStore(text: string, { art, look = 'btn-primary' }: Drawing): Promise<boolean> {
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
