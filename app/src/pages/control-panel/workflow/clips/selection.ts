import type { EditingHost } from '../host.ts'
import { clipKey } from './clip.ts'

type SelectionHost = Pick<EditingHost, '_selectedStepIds' | '_syncStepState'>

/** Which clips the user has chosen. */
export const WorkflowTimelineSelection = {
  clipKey,

  /** Of a clip or a row of the vertical list; empty for anything else. */
  clipKeyFromEl(element: HTMLElement | null): string {
    const { clipKind, audioId, stepId } = element?.dataset ?? {}
    return clipKind === 'audio' && audioId ? clipKey('audio', audioId) : clipKey('step', stepId)
  },

  /** A key of music stays as it is. */
  stepIdFromSelectionKey(key: string): string {
    return key.replace(/^step:/, '')
  },

  audioIdFromSelectionKey(key: string): string | null {
    return key.startsWith('audio:') ? key.slice('audio:'.length) : null
  },

  selectOnlyStep(host: SelectionHost, stepId: string | null): void {
    WorkflowTimelineSelection.setSelected(host, [stepId ?? ''])
  },

  toggleStep(host: SelectionHost, stepIdOrKey: string): void {
    const key = fullKey(stepIdOrKey)
    const others = [...host._selectedStepIds].filter(other => other !== key)
    const isChosen = others.length < host._selectedStepIds.size
    WorkflowTimelineSelection.setSelected(host, isChosen ? others : [...others, key])
  },

  setSelected(host: SelectionHost, stepIdsOrKeys: readonly string[]): void {
    host._selectedStepIds = new Set(stepIdsOrKeys.map(fullKey).filter(Boolean))
    host._syncStepState()
  },
}

function fullKey(stepIdOrKey: string): string {
  return stepIdOrKey.includes(':') ? stepIdOrKey : clipKey('step', stepIdOrKey)
}

/** The first step among the chosen clips. */
export function firstStepId(selected: ReadonlySet<string>): string | null {
  const key = [...selected].find(other => other.startsWith('step:'))
  return key === undefined ? null : WorkflowTimelineSelection.stepIdFromSelectionKey(key)
}
