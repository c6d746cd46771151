import { CPBackgroundsTab } from './backgrounds/backgrounds-tab.ts'
import { CPCamerasTab } from './cameras/cameras-tab.ts'
import { CPExpressionsTab } from './expressions/expressions-tab.ts'
import { CPItemsTab } from './items/items-tab.ts'
import { CPLivePresetsTab } from './live-presets/live-presets-tab.ts'
import { CPModelStylesTab } from './model-styles/model-styles-tab.ts'
import { CPModelsTab } from './models/models-tab.ts'
import type { Panel, TabId } from './panel.ts'
import { CPPostFXTab } from './postfx/postfx-tab.ts'
import { CPSettingsTab } from './settings/settings-tab.ts'
import type { CPTabBase } from './tab-base.ts'
import { CPWorkflowTab } from './workflow/workflow-tab.ts'

export interface TabDefinition {
  readonly id: TabId
  /** A text key, or the label itself. */
  readonly labelKey: string
  readonly icon: string
  /** Made once, when the panel is first used. */
  readonly Tab: new (
    cp: Panel,
  ) => CPTabBase
}

/** Every tab of the control panel. A new one is an import and a line here, in the order of `TabId`. */
export const tabDefinitions: readonly TabDefinition[] = [
  { id: 'expressions', labelKey: 'cp.tabExpressions', icon: '🎭', Tab: CPExpressionsTab },
  { id: 'models', labelKey: 'cp.tabModels', icon: '📦', Tab: CPModelsTab },
  { id: 'modelStyles', labelKey: 'cp.tabModelStyles', icon: '🎨', Tab: CPModelStylesTab },
  { id: 'items', labelKey: 'cp.tabItems', icon: '🧩', Tab: CPItemsTab },
  { id: 'postfx', labelKey: 'cp.tabPostFX', icon: '✨', Tab: CPPostFXTab },
  { id: 'backgrounds', labelKey: 'cp.tabBackgrounds', icon: '🖼️', Tab: CPBackgroundsTab },
  { id: 'cameras', labelKey: 'cp.tabCameras', icon: '📷', Tab: CPCamerasTab },
  { id: 'livePresets', labelKey: 'cp.tabLivePresets', icon: '🎬', Tab: CPLivePresetsTab },
  { id: 'workflow', labelKey: 'cp.tabWorkflow', icon: '🔗', Tab: CPWorkflowTab },
  { id: 'settings', labelKey: 'cp.tabSettings', icon: '⚙️', Tab: CPSettingsTab },
]
