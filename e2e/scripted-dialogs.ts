import { appendFileSync, readFileSync } from 'node:fs'

/** Replaces `zenity`, the program that shows native dialogs. It records each dialog and answers as the test has set. */
export interface ShownDialog {
  /** All arguments of the call. */
  readonly items: readonly string[]
  readonly title: string
  readonly text: string
  readonly buttons: readonly string[]
}

/**
 * Answers by dialog title: the text of a button, or a path. A list has one answer for each dialog in turn. Dialogs
 * without an answer are cancelled.
 */
export type DialogAnswers = Readonly<Record<string, string | readonly string[]>>

export interface DialogScript {
  readonly answers: DialogAnswers
  /** Number of dialogs before the test has set these answers. */
  readonly shownBefore: number
}

const folder = process.env.SCRIPT_FOLDER ?? '.'
const items = process.argv.slice(2)
const [title = ''] = valuesOf('title')
const [accepting = ''] = valuesOf('ok-label')
const further = [...valuesOf('cancel-label'), ...valuesOf('extra-button')]

const { answers, shownBefore }: DialogScript = JSON.parse(readFileSync(`${folder}/dialog-answers.json`, 'utf8'))
const earlier = shownDialogs().slice(shownBefore)
const dialog: ShownDialog = { items, title, text: valuesOf('text').join(''), buttons: [accepting, ...further] }
appendFileSync(`${folder}/dialogs.jsonl`, `${JSON.stringify(dialog)}\n`)

const given = answers[title]
const answer = typeof given === 'string' ? given : given?.[earlier.filter(shown => shown.title === title).length]
const isAccepted = items.includes('--file-selection') ? answer !== undefined : answer === accepting
if (answer !== undefined && answer !== accepting) process.stdout.write(answer)
process.exitCode = isAccepted ? 0 : 1

function valuesOf(name: string): string[] {
  const start = `--${name}=`
  return items.filter(item => item.startsWith(start)).map(item => item.slice(start.length))
}

function shownDialogs(): ShownDialog[] {
  try {
    const lines = readFileSync(`${folder}/dialogs.jsonl`, 'utf8').split('\n')
    return lines.filter(Boolean).map(line => JSON.parse(line))
  } catch {
    return []
  }
}
