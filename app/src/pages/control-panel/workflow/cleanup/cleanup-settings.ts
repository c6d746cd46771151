import { isRecord, type UnknownRecord } from '../../../../../../shared/records.ts'
import { cpStateStore } from '../../../../services/cp-state-store.ts'
import { i18n } from '../../../../services/i18n.ts'
import type { CleanupAction } from '../../../../stage/clear.ts'

/** What is cleared from the scene before a run. */
export interface PlaybackCleanupSettings extends UnknownRecord {
  /** True to clear the scene before every run without asking. */
  readonly enabled: boolean
  readonly expressions: boolean
  readonly items: boolean
  /** Effects and the screen lighting. */
  readonly postfx: boolean
  readonly camera: boolean
}

export const cleanupActions = ['expressions', 'items', 'postfx', 'camera'] as const satisfies readonly CleanupAction[]
/** The screen lighting is cleared together with the effects, but it can fail separately. */
export type CleanupKey = CleanupAction | 'colorOverlay'

export const defaultCleanup: PlaybackCleanupSettings = {
  enabled: true,
  expressions: false,
  items: true,
  postfx: true,
  camera: false,
}

const uiKey = 'playbackCleanup'
/** `localStorage` key of a copy for earlier versions, which read only that. */
const localKey = 'cp_playbackCleanup_v1'

export function cleanupSettings(): PlaybackCleanupSettings {
  const stored = cpStateStore.getUi(uiKey)
  return normalizedCleanup(isRecord(stored) ? stored : localCopy())
}

export function saveCleanupSettings(given: unknown): PlaybackCleanupSettings {
  const record = normalizedCleanup(given)
  cpStateStore.setUi(uiKey, record)
  try {
    localStorage.setItem(localKey, JSON.stringify(record))
  } catch {
    // Only the copy for earlier versions has failed
  }
  return record
}

export function normalizedCleanup(given: unknown): PlaybackCleanupSettings {
  const record = isRecord(given) ? given : {}
  return {
    ...record,
    enabled: Boolean(record.enabled ?? true),
    expressions: Boolean(record.expressions),
    items: Boolean(record.items ?? true),
    postfx: Boolean(record.postfx ?? true),
    camera: Boolean(record.camera),
  }
}

function localCopy(): unknown {
  try {
    return JSON.parse(localStorage.getItem(localKey) ?? 'null')
  } catch {
    return null
  }
}

export function selectedActions(settings: PlaybackCleanupSettings): readonly CleanupAction[] {
  return cleanupActions.filter(action => settings[action])
}

/** Returns what is cleared, in the user's language. */
export function summary(settings: PlaybackCleanupSettings = cleanupSettings()): string {
  return labelsOf(selectedActions(settings)) || i18n.t('cp.playbackCleanup.noneSelected')
}

export function labelsOf(keys: readonly CleanupKey[]): string {
  return keys.map(labelOf).join(' / ')
}

export function labelOf(key: CleanupKey): string {
  return i18n.t(labels[key])
}

const labels: Readonly<Record<CleanupKey, string>> = {
  expressions: 'cp.playbackCleanup.expressions',
  items: 'cp.playbackCleanup.items',
  postfx: 'cp.playbackCleanup.postfx',
  colorOverlay: 'cp.playbackCleanup.colorOverlay',
  camera: 'cp.playbackCleanup.camera',
}
