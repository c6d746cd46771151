/*
 * Joins the class of each tab with its definition into one ordered list, `panelTabs`. The classes
 * come from the tabs' own folders, names and icons from `tabDefinitions`, and the tab id links the
 * two. Nothing is instantiated here.
 */
import { CPBackgroundsTab } from './backgrounds/backgrounds-tab.ts'
import { CPCamerasTab } from './cameras/cameras-tab.ts'
import { CPExpressionsTab } from './expressions/expressions-tab.ts'
import { CPItemsTab } from './items/items-tab.ts'
import { CPLivePresetsTab } from './live-presets/live-presets-tab.ts'
import { CPModelStylesTab } from './model-styles/model-styles-tab.ts'
import { CPModelsTab } from './models/models-tab.ts'
import type { Panel, PanelTabs } from './panel.ts'
import { CPPostFXTab } from './postfx/postfx-tab.ts'
import { CPSettingsTab } from './settings/settings-tab.ts'
import { type TabDefinition, type TabId, tabDefinitions } from './tab-definitions.ts'
import { CPWorkflowTab } from './workflow/workflow-tab.ts'

/** Classes of the tabs, in the order in which the panel registers them. */
const tabClasses: { readonly [Id in TabId]: new (cp: Panel) => PanelTabs[Id] } = {
  expressions: CPExpressionsTab,
  models: CPModelsTab,
  modelStyles: CPModelStylesTab,
  items: CPItemsTab,
  postfx: CPPostFXTab,
  backgrounds: CPBackgroundsTab,
  cameras: CPCamerasTab,
  livePresets: CPLivePresetsTab,
  workflow: CPWorkflowTab,
  settings: CPSettingsTab,
}

interface PanelTab extends TabDefinition {
  readonly id: TabId
  /** Class of the tab. Instantiated once, when the panel is first used. */
  readonly Tab: new (
    cp: Panel,
  ) => PanelTabs[TabId]
}

/**
 * `Object.keys` returns these keys in the order they were written, so the order of `tabClasses`
 * becomes the order of this list. The type of `tabClasses` demands an entry for every `TabId`, so
 * a new id without a class doesn't compile.
 */
export const panelTabs: readonly PanelTab[] = (Object.keys(tabClasses) as TabId[]).map(id => ({
  ...tabDefinitions[id],
  id,
  Tab: tabClasses[id],
}))
