import * as WorkflowShortcutSupport from '../shortcuts/shortcut-support.ts'
import { removeClips } from './clips/actions.ts'
import { copySelected, paste } from './clips/clipboard.ts'
import type { WorkflowHost } from './host.ts'
import { scriptOfKeys } from './script-shortcuts.ts'

interface KeyboardHost extends WorkflowHost {
  /** The user works on this tab. */
  readonly _contextActive: boolean
  _toggleRun(): void
  _openScript(scriptId: string | null): void
  _triggerWorkflowShortcut(scriptId: string): Promise<true>
}

/** Who has come to a control with the keys wants to press it. After a click it only happens to have the focus. */
let reachedByKeys: EventTarget | null = null

/** Before anything on the page takes the key. */
export function bindWorkflowKeyboard(host: KeyboardHost): void {
  document.addEventListener('focusin', ({ target }) => {
    reachedByKeys = (target as Element).matches(':focus-visible') ? target : null
  })
  document.addEventListener('keydown', event => pressKey(host, event), { capture: true })
}

export function pressKey(host: KeyboardHost, event: KeyboardEvent): void {
  const isForOthers =
    WorkflowShortcutSupport.isEditableTarget(event.target) || document.querySelector('dialog:modal, .cp-dialog-overlay')
  if (!host._contextActive || isForOthers) return
  const script = pressBuiltInKey(host, event) ? null : scriptOfKeys(host.store, event)
  if (script) {
    event.preventDefault()
    if (!event.repeat) void host._triggerWorkflowShortcut(script.id)
  }
}

/** True when the key was for the workflow on the page. What changes nothing is left to others. */
function pressBuiltInKey(host: KeyboardHost, event: KeyboardEvent): boolean {
  const answer = answerTo(host, event)
  const isAnswered = answer?.() ?? false
  if (isAnswered) event.preventDefault()
  return isAnswered
}

function answerTo(host: KeyboardHost, event: KeyboardEvent): (() => boolean) | null {
  const { key, code, ctrlKey, metaKey, target, repeat } = event
  const letter = ctrlKey || metaKey ? key.toLowerCase() : ''
  if (letter === 'c') return () => copySelected(host)
  // A card that was cut is to be put somewhere
  if (letter === 'v') return document.querySelector('.cp-card-reordering') ? null : () => paste(host)
  const isEditing = host._editedStepId !== null
  const isFree = !isEditing && host._selectedStepIds.size === 0
  if (key === 'Escape' && !isFree) return () => letGo(host)
  // Beside a field of the step editor it would take the step away for good
  if (key === 'Delete' || key === 'Backspace') return isEditing ? null : () => removeClips(host, host._selectedStepIds)
  // Among the materials it leads to the first card
  if (key === 'Home' && !(target as Element | null)?.closest?.('.cp-wf-material')) return () => toBeginning(host)
  if ((code !== 'Space' && key !== ' ') || !isFree || isPressedByKeys(target)) return null
  return () => {
    if (!repeat) host._toggleRun()
    return true
  }
}

function letGo(host: KeyboardHost): true {
  host._closeEditor()
  return true
}

/** Where a show was stopped in the middle, the beginning may be far out of sight. */
function toBeginning(host: KeyboardHost): boolean {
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
