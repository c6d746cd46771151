/*
 * Tests how the publish dialog's export depends on the list of installed packages. Form, modal and
 * message box are replaced by small fakes that share the hoisted dialog object, while the bridge's
 * journal records calls, questions and warnings in order. The tests click the last button found in
 * the dialog's template and compare the journal and the returned options.
 */
import type { TemplateResult } from 'lit-html'
import { beforeEach, expect, test, vi } from 'vitest'

/**
 * Mock factories run before the ordinary imports, so what they use has to be hoisted as well.
 */
const { bridge } = await vi.hoisted(() => import('../../../../services/fake-bridge.ts'))

/** The dialog's buttons, and a form that knows lost presets only from the installed packages. */
const dialog = vi.hoisted(() => ({ buttons: [] as (() => void)[], isListKnown: false }))

vi.mock('../../../../utils/toast.ts')
vi.mock('./form-view.ts', () => ({ formView: () => null }))
vi.mock('./order-drag.ts', () => ({ OrderDragHandler: class {} }))
vi.mock('./open-form.ts', () => ({
  openForm: () => ({
    ticked: ['song'],
    // Only after this call does lostPresets() name a preset, so a question about lost presets
    // proves that the list was applied first.
    applyInstalledList: () => Object.assign(dialog, { isListKnown: true }),
    lostPresets: () => (dialog.isListKnown ? ['Concert'] : []),
    options: () => 'the options',
  }),
}))
vi.mock('../../../../components/modal.ts', () => ({
  showModal: ({ content }: { content(modal: object): TemplateResult }) =>
    new Promise(resolve => {
      // Takes the functions among the template's top-level values as the buttons' click handlers.
      // Closing the modal resolves the promise that showModal() returned.
      const modal = { isOpen: true, redraw() {}, close: resolve }
      dialog.buttons = content(modal).values.filter(value => typeof value === 'function') as typeof dialog.buttons
    }),
}))
vi.mock('../../../../components/message-box.ts', () => ({
  // push() returns the new length, which is at least 1, so the question is recorded and answered
  // with yes.
  showMessageBox: async () => bridge.journal.push('asks about lost presets') > 0,
}))

import type { WorkflowScript } from '../../workflow/workflow-records.ts'
import type { PublishHost } from '../publisher.ts'
import { showLivePresetPublishDialog } from './publish-dialog.ts'

const open = () => showLivePresetPublishDialog({} as PublishHost, {} as WorkflowScript, [])
const clickExport = () => dialog.buttons.at(-1)?.()
/**
 * A timeout runs after the promise callbacks already queued, so the click's immediate effects are
 * done by then.
 */
const pass = () => new Promise(resolve => setTimeout(resolve))

// The object outlives a test, and a list applied in one would otherwise count as known in the
// next.
beforeEach(() => Object.assign(dialog, { isListKnown: false }))

test('an export waits for the installed packages, which may have presets that streamers would lose', async () => {
  // Stays pending until the test resolves it, which shows that the click alone leads to no
  // question.
  const list = Promise.withResolvers<object>()
  bridge.reset({ officialLivePresetList: list.promise })
  const options = open()
  clickExport()
  await pass()
  expect(bridge.journal).toEqual(['officialLivePresetList'])
  list.resolve({ success: true })
  expect([await options, bridge.journal.at(-1)]).toEqual(['the options', 'asks about lost presets'])
})

test('the publish dialog warns of installed packages that it cannot read, and exports only at another click', async () => {
  bridge.reset({ officialLivePresetList: { success: false, error: 'not connected' } })
  const options = open()
  const closed = vi.fn()
  void options.then(closed)
  clickExport()
  await pass()
  // The first click ends in a warning and leaves the dialog open; the second one returns the
  // options although the list is still unreadable.
  expect(closed).not.toHaveBeenCalled()
  expect(bridge.journal).toEqual(['officialLivePresetList', expect.stringMatching(/^warning/)])
  clickExport()
  expect(await options).toBe('the options')
})
