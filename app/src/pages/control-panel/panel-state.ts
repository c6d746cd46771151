import type { HotkeyRecord, LiveModel, TabId } from './panel.ts'

/** What the parts of the panel share while the program runs. */
export interface PanelState {
  /** Whether the panel is shown. */
  isActive: boolean
  /** Whether the model is being read and the panel shows nothing else. */
  isLoading: boolean
  currentTab: TabId
  /** Whether VTube Studio has shown the model since the panel was opened, and still answers. */
  isModelLive: boolean
  /** VTube Studio has said that it shows no model. `modelInfo` may still tell of the last one, which may only be loading anew. */
  isStageEmpty: boolean
  modelInfo: LiveModel | null
  hotkeys: readonly HotkeyRecord[]
  /** Null before the first look, empty while VTube Studio shows no model. */
  currentModelId: string | null
}

export function newPanelState(): PanelState {
  return {
    isActive: false,
    isLoading: false,
    currentTab: 'expressions',
    isModelLive: false,
    isStageEmpty: false,
    modelInfo: null,
    hotkeys: [],
    currentModelId: null,
  }
}
