import { beforeAll, vi } from 'vitest'
import { bridge } from '../../../services/fake-bridge.ts'
import type { HotkeyRecord, Panel, TabId } from '../panel.ts'
import type { WorkflowScript } from '../workflow/workflow-records.ts'
import type { ModelKind } from './model-files.ts'
import type { ShareRow } from './selection-dialog.ts'

/** Loads all modules before the first test, which would otherwise run into its time limit. */
beforeAll(async () => void (await newLauncher()))

/** Files and model that VTube Studio has on a simulated computer. */
export interface Computer {
  readonly items?: readonly string[]
  readonly backgrounds?: readonly string[]
  readonly modelID?: string
  /** True if VTube Studio doesn't run, so that only what the launcher can read itself is known. */
  readonly isVtsClosed?: boolean
}

/** For tests: the choice of a user who ticks these rows, and the boxes for these kinds of models. */
export function choiceFrom(
  rows: readonly ShareRow[],
  kinds: readonly ModelKind[] = ['plain', 'encrypted'],
  isChosen: (row: ShareRow) => boolean = () => true,
) {
  const chosen = rows.flatMap(row => row.members ?? [row]).filter(isChosen)
  const models = chosen.flatMap(row => row.models ?? []).filter(({ kind }) => kinds.includes(kind))
  return { isChosen, includeAssets: true, includedModels: models.map(({ id }) => id) }
}

/**
 * For tests: a launcher's page with all tabs that can be shared, and without any settings of the user. Each call
 * creates another launcher. Earlier ones can still be used.
 */
export async function newLauncher(computer: Computer = {}) {
  const { items = [], backgrounds = [], modelID = 'kohaku', isVtsClosed = false } = computer
  vi.resetModules()
  // All launchers share one simulated main process
  vi.doMock('../../../services/fake-bridge.ts', () => ({ bridge }))
  // Templates need a tree walker. An earlier page may still be drawing
  vi.stubGlobal('document', { getElementById: () => null, createTreeWalker: () => ({}) })
  vi.stubGlobal('modelsPage', { refreshModels: async () => {} })
  bridge.reset({
    cpGetItems: { success: true, items: items.map(itemOf), itemScenes: [] },
    cpListBackgrounds: { success: true, backgrounds: backgrounds.map(backgroundOf), reloadStatus: {} },
    cpGetAvailableModels: { success: true, models: [], currentModelID: modelID },
    cpGetHotkeys: { success: true, hotkeys: [] },
    cpGetPPState: { success: true, presets: ['haze'], activePreset: '', activeEffectCount: 0 },
    cpCoListPresets: { success: true, all: [] },
    cpCoSaveCustom: { success: true, id: '' },
  })
  if (isVtsClosed) {
    const lost = { success: false, reason: 'connection', error: 'Not running' }
    const unanswered = { cpGetItems: lost, cpGetAvailableModels: lost, cpGetPPState: lost, cpGetHotkeys: lost }
    Object.assign(bridge.answers, unanswered, { checkVtsRunning: { success: true, vts_running: false } })
  }
  const { configService } = await import('../../../services/config-service.ts')
  vi.spyOn(configService, 'getVtsPath').mockReturnValue('D:\\VTS\\')
  const { panelTabs } = await import('../tabs.ts')
  const { cpStateStore } = await import('../../../services/cp-state-store.ts')
  const { cpUserData } = await import('../user-data.ts')
  const { importPanel } = await import('./panel/import-panel.ts')
  const { exportPanel } = await import('./panel/export-panel.ts')

  const hotkeys = [
    {
      hotkeyID: `${modelID} smile`,
      name: 'Smile',
      file: 'smile.exp3.json',
      type: 'ToggleExpression',
      active: false,
      triggers: {},
    } as unknown as HotkeyRecord,
  ]
  const modelInfo = { modelID, modelName: modelID, modelLoaded: true, vtsModelName: `${modelID}.vtube.json` }
  const tabs = new Map<TabId, unknown>()
  const panel = {
    currentTab: 'settings',
    modelInfo,
    hotkeys,
    isActive: () => false,
    getTab: (id: TabId) => tabs.get(id),
    refresh: async () => {},
    _emitModelConfigReloadStatus: () => {},
    refreshModelConfigReloadState: async () => ({ success: false }),
    exportControlPanelShare: () => exportPanel(panel),
    importControlPanelShare: (options: object) => importPanel(panel, options),
  } as unknown as Panel
  for (const { id, Tab } of panelTabs) if (id !== 'settings' && id !== 'modelStyles') tabs.set(id, new Tab(panel))
  const tab = <Id extends TabId>(id: Id) => {
    const found = panel.getTab(id)
    if (!found) throw new Error(`No tab ${id}`)
    return found
  }
  await Promise.all([tab('items')._fetchItems(), tab('backgrounds')._fetchBackgrounds()])
  return {
    panel,
    tab,
    userData: cpUserData,
    workflows: () => tab('workflow').store.listScripts(),
    /** Returns everything that the user has set up. */
    belongings: () => structuredClone({ ...cpStateStore.state, ui: null }),
    addWorkflow(workflow: Partial<WorkflowScript> | object) {
      const { store } = tab('workflow')
      return store.updateScript(store.createScript().id, workflow)
    },
  }
}

export type FakeLauncher = Awaited<ReturnType<typeof newLauncher>>

function itemOf(fileName: string) {
  return { fileName, type: 'PNG', itemClass: 'png', isBuiltinAsset: false, loadedCount: 0, instances: [] }
}

function backgroundOf(nameNoExt: string) {
  const fileName = `${nameNoExt}.png`
  const names = { id: nameNoExt, name: nameNoExt, nameNoExt, rawName: nameNoExt, fileName }
  return { ...names, filePath: `D:\\VTS\\${fileName}`, hotkeyID: '' }
}
