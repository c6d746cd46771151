import * as WorkflowShortcutSupport from '../../control-panel/shortcuts/shortcut-support.ts'
import type { LivePresetsPage } from '../live-presets-page.ts'
import { presetsWithShortcut } from './preset-bindings.ts'

/** Starts the preset that has the pressed shortcut. Returns true if there is one. */
export function handleShortcutKeydown(page: LivePresetsPage, event: KeyboardEvent): boolean {
  const isForOthers = event.defaultPrevented || WorkflowShortcutSupport.isEditableTarget(event.target)
  if (isForOthers || document.querySelector('.cp-dialog-overlay')) return false
  const [preset] = presetsWithShortcut(page.livePresets, event)
  if (!preset) return false
  event.preventDefault()
  if (!event.repeat && !page.isLivePresetBackgroundPreparing()) void page.enableLivePreset(preset)
  return true
}
