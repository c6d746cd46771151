/*
 * Runs the checks of a form dialog without a page: plain event targets stand in for the controls,
 * and the mocked toasts write to the fake bridge's journal. `collectFormValues` leaves listeners
 * on each invalid control, so the tests change values or send events afterwards and read
 * `ariaInvalid` and the journal.
 */
import { expect, test, vi } from 'vitest'
import { collectFormValues, type DialogControls, type DialogField } from './dialog-fields.ts'
import { validateEmail } from './validators.ts'

/**
 * `vi.hoisted` runs this before the static imports, so the fake bridge loads ahead of the code
 * under test.
 */
const { bridge } = await vi.hoisted(() => import('../services/fake-bridge.ts'))
// Without a factory, Vitest takes the mock from `__mocks__`.
vi.mock('./toast.ts')
vi.stubGlobal('window', new EventTarget())

/** Fake controls with only the members that `dialog-fields.ts` uses. */
function controls(values: Record<string, string | boolean>): DialogControls {
  const entries = Object.entries(values).map(([name, value]) => {
    // With `closest` returning null, `checkField` draws no error line and watches no dialog, so no
    // document is needed.
    const control = Object.assign(new EventTarget(), { closest: () => null, focus: () => (focused = name) })
    const kind = typeof value === 'boolean' ? { type: 'checkbox', checked: value } : { type: 'text', value }
    return [name, Object.assign(control, kind)]
  })
  return Object.fromEntries(entries)
}
let focused = ''

const fields: DialogField[] = [
  { name: 'name', label: 'Name', required: true, validate: value => (value === 'x' ? 'Too short' : '') },
  { name: 'mail', label: 'Mail', validate: mail => (mail ? validateEmail(`${mail}`) : 'Missing mail') },
  { name: 'agreed', label: 'Agreed', type: 'checkbox', required: true },
]

test('a form dialog returns trimmed texts and the state of checkboxes', () => {
  const values = collectFormValues(fields, controls({ name: ' Nagi ', mail: 'n@a.gi', agreed: true }))
  expect(values).toEqual({ name: 'Nagi', mail: 'n@a.gi', agreed: true })
})

test('a form dialog explains every invalid field until it is valid, and focuses the first', () => {
  const form = controls({ name: '  ', mail: '', agreed: false })
  const wrong = () => Object.values(form).map(control => control.ariaInvalid === 'true')
  expect(collectFormValues(fields, form)).toBeNull()
  expect(wrong()).toEqual([true, true, true])
  expect(focused).toBe('name')
  // An empty required field shows no toast
  expect(bridge.journal).toEqual(['warning Missing mail'])

  // The value must be set before the event, because the listener checks it at once.
  const change = (name: string, value: string) =>
    Object.assign(form[name] as HTMLInputElement, { value }).dispatchEvent(new Event('input'))
  change('name', 'x')
  // "n" is no longer missing but still no valid address. The new text closes the old toast without
  // opening another.
  change('mail', 'n')
  // The toast about the first problem is closed when the problem changes
  expect([wrong(), bridge.journal.at(-1)]).toEqual([[true, true, true], 'taken back: Missing mail'])
  change('mail', 'n@a.gi')
  expect(wrong()).toEqual([true, false, true])
})

test('an invalid field explains itself in the language that the user has just chosen', () => {
  let text = 'Missing mail'
  const mail: DialogField = { name: 'mail', label: 'Mail', validate: () => text }
  expect(collectFormValues([mail], controls({ mail: '' }))).toBeNull()
  // The control itself gets no event here: `languageChanged` alone repeats the check, which finds
  // a different text.
  text = 'メールがありません'
  window.dispatchEvent(new Event('languageChanged'))
  expect(bridge.journal.at(-1)).toBe('taken back: Missing mail')
})

test('an open form dialog shows fields that the caller has changed', () => {
  const agreed: DialogField = { name: 'agreed', label: 'Agreed', type: 'checkbox', required: true }
  const form = controls({ agreed: false })
  expect(collectFormValues([agreed], form)).toBeNull()
  agreed.required = false
  // The second call first ends the watch left by the first, which resets `ariaInvalid`, and then
  // reads the changed `required`. An unchecked box now counts as a valid `false`.
  expect(collectFormValues([agreed], form)).toEqual({ agreed: false })
  expect(form.agreed?.ariaInvalid).toBeNull()
})
