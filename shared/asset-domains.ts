/** Kinds of assets and settings in packages and bundles. The names are stored there. */
export type AssetDomain =
  | 'models'
  | 'items'
  | 'backgrounds'
  | 'effects'
  | 'cameras'
  | 'colorOverlay'
  | 'expressions'
  | 'physicsWind'
  | 'itemScenes'
  | 'webCompositions'
  | 'audio'

interface DomainRules {
  /** Tab of the control panel that lists the cards, or has the settings. */
  readonly tabId: string | null
  /**
   * What a package contains for an asset: a file or folder for VTube Studio, music, a web page with its files, or a JSON
   * record. Null if there are only settings.
   */
  readonly payload: 'file' | 'music' | 'page' | 'record' | null
  /** Who uses the settings in a package: the control panel, which stores them, or only the steps of its workflows. */
  readonly settings: 'panel' | 'steps' | null
}

const domains = {
  models: { tabId: 'models', payload: 'file', settings: null },
  items: { tabId: 'items', payload: 'file', settings: 'panel' },
  backgrounds: { tabId: 'backgrounds', payload: 'file', settings: 'panel' },
  effects: { tabId: 'postfx', payload: 'file', settings: null },
  cameras: { tabId: 'cameras', payload: 'record', settings: 'panel' },
  colorOverlay: { tabId: 'postfx', payload: 'record', settings: 'panel' },
  // Never installed, since hotkeys belong to a model
  expressions: { tabId: 'expressions', payload: 'record', settings: null },
  physicsWind: { tabId: 'backgrounds', payload: null, settings: 'panel' },
  itemScenes: { tabId: 'items', payload: 'record', settings: 'steps' },
  webCompositions: { tabId: 'items', payload: 'page', settings: 'steps' },
  audio: { tabId: null, payload: 'music', settings: null },
} as const satisfies Readonly<Record<AssetDomain, DomainRules>>

/** Undefined for a domain of a later version. */
export function rulesOfDomain(domain: unknown): (typeof domains)[AssetDomain] | undefined {
  return typeof domain === 'string' && Object.hasOwn(domains, domain) ? domains[domain as AssetDomain] : undefined
}

/** Returns true for files and folders in VTube Studio's folder. */
export function isVtsFile(domain: string): boolean {
  return rulesOfDomain(domain)?.payload === 'file'
}

/** Returns true for assets without a file that the control panel stores: cameras and colour overlays. */
export function isPanelSetting(domain: string): boolean {
  const rules = rulesOfDomain(domain)
  return rules?.payload === 'record' && rules.settings === 'panel'
}
