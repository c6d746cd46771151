import { isRecord, type UnknownRecord, valuesIn } from '../../../shared/records.ts'
import { storedText } from '../../../shared/stored-text.ts'
import { type ControlPanelState, tabOf } from './cp-state.ts'
import { settingsAtStart } from './settings-file.ts'

const folderKeys = {
  cp_expr_folders_v2: 'expressions',
  cp_items_folders_v1: 'items',
  cp_background_folders_v1: 'backgrounds',
  cp_postfx_folders_v1: 'postfx',
  cp_models_folders_v1: 'models',
  cp_cameras_folders_v1: 'cameras',
}
const viewKeys = ['cp_workflow_active_module_v2', 'cp_workflow_view_mode_v2', 'cp_sidebar_collapsed']

/**
 * Moves data that earlier versions kept under keys of their own into the record. Returns the keys to delete once the
 * record is stored; a key with damaged text is kept. For a new record, the settings file is searched too: it has the
 * keys if they come from the browser of an earlier launcher.
 */
export function adoptEarlierState(
  state: ControlPanelState,
  isNew: boolean,
): { readonly adopted: boolean; readonly keys: string[] } {
  const keys: string[] = []
  let adopted = false
  const textOf = (key: string) => localText(key) ?? (isNew ? textInFile(key) : null)

  const adoptKey = (key: string, adopt: (value: UnknownRecord) => void): void => {
    const value = parsed(textOf(key))
    if (value === undefined) return
    keys.push(key)
    if (!isRecord(value)) return
    adopt(value)
    adopted = true
  }

  adoptKey('cp_userdata', ({ tabs }) => {
    if (isRecord(tabs)) state.tabs = { ...(tabs as ControlPanelState['tabs']), ...state.tabs }
  })
  adoptKey('cp_hotkey_aliases', aliases => adoptAliases(state, 'expressions', aliases))
  adoptKey('cp_pp_aliases', aliases => adoptAliases(state, 'postfx', aliases))

  for (const [key, store] of Object.entries(folderKeys)) {
    if (state.folders[key] && !state.folders[store]) {
      state.folders[store] = state.folders[key]
      delete state.folders[key]
      adopted = true
    }
    adoptKey(key, folders => {
      state.folders[store] = folders
    })
  }

  // The cameras under the newer key come last and win.
  for (const key of ['cp_cameras_v4', 'cp_cameras_v5']) {
    adoptKey(key, ({ cameras, globalBodyType }) => {
      state.cameras = { cameras: valuesIn(cameras), globalBodyType: globalBodyType ?? null }
    })
  }
  adoptKey('cp_workflow_scripts_v1', ({ scripts, order, folders, activeScriptId }) => {
    state.workflows = {
      scripts: valuesIn(scripts),
      activeScriptId: (activeScriptId as string) || null,
      order: valuesIn(order),
      folders: valuesIn(folders),
    }
  })
  adoptKey('vts_engine_v1', engine => {
    state.engine = engine
  })
  adoptKey('cp_workflow_ui_state_v2', view => {
    state.ui.workflow = { ...(isRecord(state.ui.workflow) ? state.ui.workflow : {}), ...view }
  })

  for (const key of viewKeys) {
    const text = textOf(key)
    if (text === null) continue
    state.ui[key] = text
    keys.push(key)
    adopted = true
  }
  adoptKey('cp_settings', settings => {
    state.ui.cp_settings = settings
  })
  return { adopted, keys }
}

function adoptAliases(state: ControlPanelState, tabId: string, aliases: UnknownRecord): void {
  const { items } = tabOf(state, tabId)
  for (const [id, alias] of Object.entries(aliases)) {
    items[id] ??= {}
    if (typeof alias === 'string' && alias && !items[id].alias) items[id].alias = alias
  }
}

function localText(key: string): string | null {
  return globalThis.localStorage?.getItem(key) ?? null
}

function textInFile(key: string): string | null {
  return settingsAtStart.has(key) ? storedText(settingsAtStart.get(key)) : null
}

/** Parses JSON text. Undefined when it is missing or damaged. */
function parsed(text: string | null): unknown {
  try {
    return text === null ? undefined : JSON.parse(text)
  } catch {
    return undefined
  }
}
