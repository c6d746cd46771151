import { html, render } from 'lit-html'
import { icon } from '../components/icon.ts'
import { inUserLanguage } from '../services/user-language.ts'
import { openToast } from './toast.ts'

export interface FieldProblem {
  readonly text: string
  /** True when a toast shows the problem too. */
  readonly isAnnounced?: boolean
}

type Control = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement

/**
 * Checks a field. While its value is invalid, the field shows why in place of its hint. True when the value is valid.
 */
export function checkField(control: Control, findProblem: () => FieldProblem | null): boolean {
  watches.get(control)?.abort()
  const problem = findProblem()
  if (!problem) return true
  const watch = new AbortController()
  watches.set(control, watch)
  const { signal } = watch
  const closeToast = problem.isAnnounced ? openToast(problem.text, 'warning') : () => {}
  control.ariaInvalid = 'true'
  const line = addLine(control)
  const showProblem = (text: string) =>
    line && render(html`${icon('circle-x')}<span>${inUserLanguage(text)}</span>`, line)
  showProblem(problem.text)
  signal.addEventListener('abort', () => {
    closeToast()
    control.ariaInvalid = null
    line?.parentElement?.classList.remove('is-wrong')
    line?.remove()
  })
  const checkAgain = () => {
    const newProblem = findProblem()
    if (!newProblem) return watch.abort()
    if (newProblem.text !== problem.text) closeToast()
    showProblem(newProblem.text)
  }
  control.closest('dialog')?.addEventListener('close', () => watch.abort(), { signal })
  for (const event of ['input', 'change']) control.addEventListener(event, checkAgain, { signal })
  window.addEventListener('languageChanged', checkAgain, { signal })
  return false
}

/**
 * Shows a problem that another part of the program has found, such as a web service. It disappears when the user
 * changes the value.
 */
export function refuseValue(control: Control, text: string): void {
  control.focus()
  const refused = control.value
  checkField(control, () => (control.value === refused ? { text, isAnnounced: true } : null))
}

/** Removes all problems of a form. Call this before another form replaces it. */
export function clearProblems(form: Element): void {
  for (const control of form.querySelectorAll<Control>('[aria-invalid="true"]')) watches.get(control)?.abort()
}

const watches = new WeakMap<Control, AbortController>()

function addLine(control: Control): HTMLElement | null {
  const field =
    control.closest('.field, .field-group, .field-stack > *') ?? control.closest('.setting-row')?.firstElementChild
  if (!field) return null
  const line = document.createElement('span')
  line.className = 'field-error'
  line.role = 'alert'
  line.id = `${control.id}-error`
  control.setAttribute('aria-errormessage', line.id)
  field.classList.add('is-wrong')
  field.append(line)
  return line
}
