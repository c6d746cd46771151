import * as WorkflowShortcutSupport from '../shortcuts/shortcut-support.ts'
import { removeClips } from './clips/actions.ts'
import { copySelected, paste } from './clips/clipboard.ts'
import type { WorkflowHost } from './host.ts'
import { scriptOfKeys } from './script-shortcuts.ts'

interface KeyboardHost extends WorkflowHost {
  /** True while the workflow tab is open. */
  readonly _contextActive: boolean
  _toggleRun(): void
  _openScript(scriptId: string | null): void
  _triggerWorkflowShortcut(scriptId: string): Promise<true>
}

/**
 * The control that the user has reached with the keyboard. Space presses it instead of starting the workflow. A control
 * that has the focus after a click is not meant.
 */
let reachedByKeys: EventTarget | null = null

/** Handles the keys of the workflow tab before all other handlers on the page. */
export function bindWorkflowKeyboard(host: KeyboardHost): void {
  document.addEventListener('focusin', ({ target }) => {
    reachedByKeys = (target as Element).matches(':focus-visible') ? target : null
  })
  document.addEventListener('keydown', event => pressKey(host, event), { capture: true })
}

export function pressKey(host: KeyboardHost, event: KeyboardEvent): void {
  const isForOtherHandlers =
    WorkflowShortcutSupport.isEditableTarget(event.target) || document.querySelector('dialog:modal, .cp-dialog-overlay')
  if (!host._contextActive || isForOtherHandlers) return
  const script = pressBuiltInKey(host, event) ? null : scriptOfKeys(host.store, event)
  if (script) {
    event.preventDefault()
    if (!event.repeat) void host._triggerWorkflowShortcut(script.id)
  }
}

/** Handles a key that has a fixed meaning. False when it changed nothing, so that other handlers can use it. */
function pressBuiltInKey(host: KeyboardHost, event: KeyboardEvent): boolean {
  const handler = handlerOf(host, event)
  const isHandled = handler?.() ?? false
  if (isHandled) event.preventDefault()
  return isHandled
}

function handlerOf(host: KeyboardHost, event: KeyboardEvent): (() => boolean) | null {
  const { key, code, ctrlKey, metaKey, target, repeat } = event
  const letter = ctrlKey || metaKey ? key.toLowerCase() : ''
  if (letter === 'c') return () => copySelected(host)
  // Ctrl+V is for the card that the user has cut
  if (letter === 'v') return document.querySelector('.cp-card-reordering') ? null : () => paste(host)
  const isEditing = host._editedStepId !== null
  const isNothingSelected = !isEditing && host._selectedStepIds.size === 0
  if (key === 'Escape' && !isNothingSelected) return () => clearSelection(host)
  // While the user edits a step, the key would delete that step
  if (key === 'Delete' || key === 'Backspace') return isEditing ? null : () => removeClips(host, host._selectedStepIds)
  // In the materials, Home goes to the first card
  const isAmongMaterials = (target as Element | null)?.closest?.('.cp-wf-material')
  if (key === 'Home' && !isEditing && !isAmongMaterials) return () => movePlayheadToStart(host)
  if ((code !== 'Space' && key !== ' ') || !isNothingSelected || isPressedByKeys(target)) return null
  return () => {
    if (!repeat) host._toggleRun()
    return true
  }
}

function clearSelection(host: KeyboardHost): true {
  host._closeEditor()
  return true
}

/**
 * Moves the playhead to the start of the workflow and scrolls there. False when it is there already, or during a run.
 */
function movePlayheadToStart(host: KeyboardHost): boolean {
  const script = host._currentScript()
  if (!script || host._run || script.playheadMs === 0) return false
  host.store.updateScript(script.id, { playheadMs: 0 })
  host._openScript(script.id)
  return true
}

function isPressedByKeys(target: EventTarget | null): boolean {
  return target === reachedByKeys && Boolean((target as Element | null)?.matches?.(pressable))
}

const pressable = 'button, a, .cp-card, .cp-wf-script-item, .cp-wf-folder-head'
