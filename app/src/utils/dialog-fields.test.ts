import { expect, test, vi } from 'vitest'
import { collectFormValues, type DialogControls, type DialogField } from './dialog-fields.ts'
import { showWarning } from './toast.ts'

vi.mock('./toast.ts', () => ({ showWarning: vi.fn() }))

function controls(values: Record<string, string | boolean>): DialogControls {
  const entries = Object.entries(values).map(([name, value]) => [
    name,
    typeof value === 'boolean' ? { type: 'checkbox', checked: value } : { type: 'text', value },
  ])
  return Object.fromEntries(entries)
}

const fields: DialogField[] = [
  { name: 'name', label: 'Name', required: true, validate: value => (value === 'x' ? 'Too short' : '') },
  { name: 'mail', label: 'Mail', validate: value => (value ? null : 'Missing mail') },
  { name: 'agreed', label: 'Agreed', type: 'checkbox', required: true },
]

test('gives trimmed texts and the state of checkboxes', () => {
  const values = collectFormValues(fields, controls({ name: ' Nagi ', mail: 'n@a.gi', agreed: true }))
  expect(values).toEqual({ name: 'Nagi', mail: 'n@a.gi', agreed: true })
})

test('marks every wrong field at once, and only explains what is not plainly missing', () => {
  const form = controls({ name: '  ', mail: '', agreed: false })
  expect(collectFormValues(fields, form)).toBeNull()
  expect(Object.values(form).map(control => control.ariaInvalid)).toEqual(['true', 'true', 'true'])
  expect(vi.mocked(showWarning).mock.calls).toEqual([['Missing mail']])
})

test('takes over what the caller changed about a field while the dialog is open', () => {
  const agreed: DialogField = { name: 'agreed', label: 'Agreed', type: 'checkbox', required: true }
  const form = controls({ agreed: false })
  expect(collectFormValues([agreed], form)).toBeNull()
  agreed.required = false
  expect(collectFormValues([agreed], form)).toEqual({ agreed: false })
  expect(form.agreed?.ariaInvalid).toBeNull()
})
