/*
 * Turns requests for messages, folders and files into arguments for `zenity`, and its exit code
 * and output back into answers. Each dialog method builds its arguments, runs the tool through the
 * shared `ask`, and interprets the reply. A failed run arrives as a reply that is not accepted.
 */
import { execFile } from 'node:child_process'
import { errorText } from '../../shared/results.ts'
import type { Dialogs, FileFilter, MessageBox } from './types.ts'

/** Shows the native dialogs of Linux desktops with the tool `zenity`. A tool that fails counts as cancelled. */
export function zenityDialogs(end: AbortSignal, log: (text: string) => void): Dialogs {
  const ask = (request: readonly string[]) => runZenity(request, end, log)
  return {
    async showMessage(box) {
      return chosenButton(box, await ask(messageRequest(box)))
    },
    async chooseFolder({ title, startIn }) {
      // The closing slash makes the dialog open inside the folder instead of selecting it in its
      // parent.
      const start = startIn ? [`--filename=${startIn}/`] : []
      return chosenFile(await ask([...fileRequest(title, []), '--directory', ...start]))
    },
    async chooseFiles({ title, filters, several }) {
      // By default `zenity` separates paths with `|`, which is more likely in a file name than a
      // line break.
      const reply = await ask([...fileRequest(title, filters), ...(several ? ['--multiple', '--separator=\n'] : [])])
      return reply.accepted ? reply.text.split('\n').filter(Boolean) : null
    },
    async chooseSaveFile({ title, suggestedName, filters }) {
      const save = ['--save', '--confirm-overwrite', `--filename=${suggestedName}`]
      return chosenFile(await ask([...fileRequest(title, filters), ...save]))
    },
  }
}

interface Reply {
  readonly accepted: boolean
  readonly text: string
}

const kinds = { information: '--info', question: '--question', warning: '--warning', error: '--error' } as const

/** Only a question has a cancel button. Of any further button, `zenity` returns the text. */
function messageRequest(box: MessageBox): string[] {
  // With buttons Cancel and Delete and `cancel` 0, Delete becomes the OK button. Cancel becomes
  // the cancel label of a question, but an extra button of any other kind.
  const accepting = acceptingButton(box)
  const further = box.buttons.filter((_, index) => index !== accepting)
  const cancelling = box.kind === 'question' ? box.buttons[box.cancel] : undefined
  return [
    kinds[box.kind],
    '--no-markup',
    `--title=${box.title}`,
    `--text=${box.detail ? `${box.message}\n\n${box.detail}` : box.message}`,
    `--ok-label=${box.buttons[accepting]}`,
    ...further.map(text => (text === cancelling ? `--cancel-label=${text}` : `--extra-button=${text}`)),
  ]
}

/**
 * Closing the dialog or pressing a question's cancel button prints no label, so the lookup gives
 * -1 and the answer falls back to `box.cancel`.
 */
function chosenButton(box: MessageBox, { accepted, text }: Reply): number {
  if (accepted) return acceptingButton(box)
  const pressed = box.buttons.indexOf(text)
  return pressed < 0 ? box.cancel : pressed
}

function acceptingButton({ buttons, cancel }: MessageBox): number {
  return cancel === 0 && buttons.length > 1 ? 1 : 0
}

function fileRequest(title: string, filters: readonly FileFilter[]): string[] {
  return ['--file-selection', `--title=${title}`, ...filters.map(filter => `--file-filter=${patterns(filter)}`)]
}

/**
 * Patterns distinguish case, so `png` under the name Images becomes `Images | *.png *.PNG`.
 */
function patterns({ name, extensions }: FileFilter): string {
  const spellings = extensions.flatMap(extension =>
    extension === '*' ? ['*'] : [`*.${extension.toLowerCase()}`, `*.${extension.toUpperCase()}`],
  )
  return `${name} | ${spellings.join(' ')}`
}

function chosenFile({ accepted, text }: Reply): string | null {
  return accepted && text ? text : null
}

/** Exit code 1 means that the user has cancelled, or that there is no display. */
function runZenity(request: readonly string[], end: AbortSignal, log: (text: string) => void): Promise<Reply> {
  return new Promise(resolve => {
    execFile('zenity', request, { maxBuffer: 16 * 1024 * 1024, signal: end }, (error, stdout, stderr) => {
      // Aborting also ends in an error, but stays out of the log. A missing tool has the code
      // ENOENT, not 1, and is logged.
      if (error && !end.aborted && (error.code !== 1 || stderr.includes('cannot open display'))) {
        log(`No dialog could be shown: ${stderr.trim() || errorText(error)}`)
      }
      // The text is kept even on failure, because an extra button prints its label and exits with
      // code 1.
      resolve({ accepted: !error, text: stdout.replace(/\n$/, '') })
    })
  })
}
