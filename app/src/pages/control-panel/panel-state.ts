import type { HotkeyRecord, LiveModel, TabId } from './panel.ts'

/** State that the parts of the panel share. Not stored. */
export interface PanelState {
  isActive: boolean
  /** Whether the model is being read and the panel shows nothing else. */
  isLoading: boolean
  currentTab: TabId
  /** Whether VTube Studio has shown the model since the panel was opened, and still answers. */
  isModelLive: boolean
  /**
   * Whether VTube Studio has said that it shows no model. `modelInfo` may still be the last one, which may only be
   * reloading.
   */
  showsNoModel: boolean
  modelInfo: LiveModel | null
  hotkeys: readonly HotkeyRecord[]
  /** Null until VTube Studio was asked, empty while it shows no model. */
  currentModelId: string | null
}

export function newPanelState(): PanelState {
  return {
    isActive: false,
    isLoading: false,
    currentTab: 'expressions',
    isModelLive: false,
    showsNoModel: false,
    modelInfo: null,
    hotkeys: [],
    currentModelId: null,
  }
}
