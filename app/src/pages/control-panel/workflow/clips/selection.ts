import type { EditingHost } from '../host.ts'
import { clipKey } from './clip.ts'

type SelectionHost = Pick<EditingHost, '_selectedStepIds' | '_syncStepState'>

// Which clips the user has selected

/** Returns the key of a clip on the timeline or a row of the vertical list. Empty for other elements. */
export function clipKeyFromEl(element: HTMLElement | null): string {
  const { clipKind, audioId, stepId } = element?.dataset ?? {}
  return clipKind === 'audio' && audioId ? clipKey('audio', audioId) : clipKey('step', stepId)
}

export function selectOnlyStep(host: SelectionHost, stepId: string | null): void {
  setSelected(host, [stepId ?? ''])
}

export function toggleStep(host: SelectionHost, stepIdOrKey: string): void {
  const key = fullKey(stepIdOrKey)
  const others = [...host._selectedStepIds].filter(other => other !== key)
  const isSelected = others.length < host._selectedStepIds.size
  setSelected(host, isSelected ? others : [...others, key])
}

export function setSelected(host: SelectionHost, stepIdsOrKeys: readonly string[]): void {
  host._selectedStepIds = new Set(stepIdsOrKeys.map(fullKey).filter(Boolean))
  host._syncStepState()
}

function fullKey(stepIdOrKey: string): string {
  return stepIdOrKey.includes(':') ? stepIdOrKey : clipKey('step', stepIdOrKey)
}

/** Returns the id of the first selected step. Null when no step is selected. */
export function firstStepId(selected: ReadonlySet<string>): string | null {
  const key = [...selected].find(other => other.startsWith('step:'))
  return key?.slice('step:'.length) ?? null
}
