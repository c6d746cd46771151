import type { AssetDomain } from '../../../../shared/asset-domains.ts'

/** Tabs whose cards can be run, bound to keys, shared and used in workflows. */
export type CardTabId = 'expressions' | 'models' | 'items' | 'postfx' | 'backgrounds' | 'cameras'
export type ResourceModuleId = CardTabId | 'modelStyles'
export type TabId = ResourceModuleId | 'livePresets' | 'workflow' | 'settings'

export interface TabDefinition {
  /** Text key of the tab's name. */
  readonly labelKey: string
  /** Name of a Lucide icon, and the emoji that stored steps have for it. */
  readonly icon: readonly [picture: string, emoji: string]
}

/** A tab whose cards can be steps of a workflow. */
export interface ModuleDefinition extends TabDefinition {
  readonly tabId: ResourceModuleId
  /** Name of the tab in stored steps, the same in all languages. */
  readonly moduleLabel: string
  readonly color: string
  /** Step type of the tab's cards. */
  readonly itemType: string
}

export interface CardKind extends ModuleDefinition {
  readonly tabId: CardTabId
  readonly folderType: string
  readonly folderColor: string
  /** False if VTube Studio can only show one of the cards at a time. Folders can't be run then. */
  readonly runsFolders: boolean
  /** Name of the data attribute with the card's id, in `dataset` form: `modelId` for `data-model-id`. */
  readonly idKey: string
  /** Whether VTube Studio or the launcher stores the cards. */
  readonly source: 'vts' | 'store'
  /** Name of the cards' kind in packages and bundles, and the text key for it. */
  readonly domain: AssetDomain
  readonly domainKey: string
  /** False if the launcher stores the cards, so that they are known while VTube Studio is closed. */
  readonly needsVts: boolean
}

/** Definitions of the tabs with cards. The code of each tab is in the folder with its name. */
export const cardKinds: { readonly [Id in CardTabId]: CardKind & { readonly tabId: Id } } = {
  expressions: {
    tabId: 'expressions',
    labelKey: 'cp.tabExpressions',
    icon: ['smile', '🎭'],
    moduleLabel: '表情',
    color: '#7c5cff',
    itemType: 'expression',
    folderType: 'expressionFolder',
    folderColor: '#5b8cff',
    runsFolders: true,
    idKey: 'hotkeyId',
    source: 'store',
    domain: 'expressions',
    domainKey: 'livePresets.domainExpressions',
    needsVts: true,
  },
  models: {
    tabId: 'models',
    labelKey: 'cp.tabModels',
    icon: ['users-round', '📦'],
    moduleLabel: '模型',
    color: '#a855f7',
    itemType: 'model',
    folderType: 'modelFolder',
    folderColor: '#9333ea',
    runsFolders: false,
    idKey: 'modelId',
    source: 'vts',
    domain: 'models',
    domainKey: 'livePresets.domainModels',
    needsVts: true,
  },
  items: {
    tabId: 'items',
    labelKey: 'cp.tabItems',
    icon: ['puzzle', '🧩'],
    moduleLabel: '挂件',
    color: '#42b883',
    itemType: 'item',
    folderType: 'itemFolder',
    folderColor: '#2e9c76',
    runsFolders: true,
    idKey: 'cardId',
    source: 'store',
    domain: 'items',
    domainKey: 'livePresets.domainItems',
    needsVts: true,
  },
  postfx: {
    tabId: 'postfx',
    labelKey: 'cp.tabPostFX',
    icon: ['sparkles', '✨'],
    moduleLabel: '后处理',
    color: '#ec4899',
    itemType: 'postfx',
    folderType: 'postfxFolder',
    folderColor: '#db2777',
    runsFolders: false,
    idKey: 'presetName',
    source: 'store',
    domain: 'effects',
    domainKey: 'livePresets.domainEffects',
    needsVts: true,
  },
  backgrounds: {
    tabId: 'backgrounds',
    labelKey: 'cp.tabBackgrounds',
    icon: ['image', '🖼️'],
    moduleLabel: '背景',
    color: '#06b6d4',
    itemType: 'background',
    folderType: 'backgroundFolder',
    folderColor: '#0891b2',
    runsFolders: false,
    idKey: 'bgName',
    source: 'vts',
    domain: 'backgrounds',
    domainKey: 'livePresets.domainBackgrounds',
    needsVts: true,
  },
  cameras: {
    tabId: 'cameras',
    labelKey: 'cp.tabCameras',
    icon: ['camera', '📷'],
    moduleLabel: '镜头',
    color: '#f59e0b',
    itemType: 'camera',
    folderType: 'cameraFolder',
    folderColor: '#d97706',
    runsFolders: true,
    idKey: 'cameraId',
    source: 'store',
    domain: 'cameras',
    domainKey: 'livePresets.domainCameras',
    needsVts: false,
  },
}

export const moduleDefinitions: { readonly [Id in ResourceModuleId]: ModuleDefinition } = {
  ...cardKinds,
  modelStyles: {
    tabId: 'modelStyles',
    labelKey: 'cp.tabModelStyles',
    icon: ['palette', '🎨'],
    moduleLabel: '发色 / 眼色',
    color: '#d14f87',
    itemType: 'modelStyle',
  },
}

export const tabDefinitions: { readonly [Id in TabId]: TabDefinition } = {
  ...moduleDefinitions,
  livePresets: { labelKey: 'cp.tabLivePresets', icon: ['clapperboard', '🎬'] },
  workflow: { labelKey: 'cp.tabWorkflow', icon: ['chart-gantt', '🔗'] },
  settings: { labelKey: 'cp.tabSettings', icon: ['settings', '⚙️'] },
}

const kinds: readonly CardKind[] = Object.values(cardKinds)

export function kindOfTab(tabId: unknown): CardKind | undefined {
  return kinds.find(kind => kind.tabId === tabId)
}

export function kindOfDomain(domain: unknown): CardKind | undefined {
  return kinds.find(kind => kind.domain === domain)
}
