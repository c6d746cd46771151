import { html, render } from 'lit-html'
import { icon } from '../components/icon.ts'
import { inUserLanguage } from '../services/user-language.ts'
import { openToast } from './toast.ts'

export interface Fault {
  readonly text: string
  /** It also stands in the corner, for whoever looks there first. */
  readonly isAnnounced?: boolean
}

type Control = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement

/** True when the value is sound. If not, the field says why, in place of its hint, until it is. */
export function checkField(control: Control, faultOf: () => Fault | null): boolean {
  watches.get(control)?.abort()
  const fault = faultOf()
  if (!fault) return true
  const watch = new AbortController()
  watches.set(control, watch)
  const { signal } = watch
  const takeBack = fault.isAnnounced ? openToast(fault.text, 'warning') : () => {}
  control.ariaInvalid = 'true'
  const line = addLine(control)
  const say = (text: string) => line && render(html`${icon('circle-x')}<span>${inUserLanguage(text)}</span>`, line)
  say(fault.text)
  signal.addEventListener('abort', () => {
    takeBack()
    control.ariaInvalid = null
    line?.parentElement?.classList.remove('is-wrong')
    line?.remove()
  })
  const lookAgain = () => {
    const left = faultOf()
    if (!left) return watch.abort()
    if (left.text !== fault.text) takeBack()
    say(left.text)
  }
  control.closest('dialog')?.addEventListener('close', () => watch.abort(), { signal })
  for (const event of ['input', 'change']) control.addEventListener(event, lookAgain, { signal })
  window.addEventListener('languageChanged', lookAgain, { signal })
  return false
}

/** For what was found wrong elsewhere: the field has the focus and says why, until its value is another one. */
export function refuseValue(control: Control, text: string): void {
  control.focus()
  const refused = control.value
  checkField(control, () => (control.value === refused ? { text, isAnnounced: true } : null))
}

/** Before another form takes the place of this one. */
export function forgetFaults(form: Element): void {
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
