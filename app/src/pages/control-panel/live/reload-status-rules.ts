import type { ModelConfigReloadStatus } from '../reload-status.ts'

/** The status when no change is waiting for a reload. */
export const cleanStatus: ModelConfigReloadStatus = {
  success: true,
  needsReload: false,
  needsRestart: false,
  applyMode: 'none',
  domains: {
    expressions: { needsReload: false, needsRestart: false, pendingCount: 0, missingHotkeyIDs: [] },
    backgrounds: emptyDomain(),
    colorOverlay: emptyDomain(),
  },
  summary: { needsReload: false, needsRestart: false, needsApply: false, applyMode: 'none', totalPendingCount: 0 },
}

function emptyDomain() {
  return {
    needsReload: false,
    needsRestart: false,
    pendingCount: 0,
    items: [],
    extraConfigKeys: [],
    extraRuntimeKeys: [],
  }
}

export function isPending(status: ModelConfigReloadStatus): boolean {
  return status.summary.needsApply || status.needsReload
}

/** Returns true if VTube Studio has to restart. Most changes only need a reload of the model. */
export function restartsVts({ needsRestart, applyMode }: ModelConfigReloadStatus): boolean {
  return needsRestart || applyMode === 'restart'
}

/** Keeps the known pending changes when the status could not be read, so that they don't seem to be applied. */
export function statusAfterFailedRead(known: ModelConfigReloadStatus, error: string): ModelConfigReloadStatus {
  const needsReload = isPending(known)
  const applyMode = needsReload ? known.summary.applyMode || known.applyMode || 'reload' : 'none'
  const { expressions, backgrounds, colorOverlay } = known.domains
  return {
    success: false,
    error: error || 'model config reload status failed',
    needsReload,
    needsRestart: known.needsRestart,
    applyMode,
    domains: { expressions, backgrounds, colorOverlay },
    summary: { ...known.summary, needsReload, needsApply: needsReload, applyMode },
  }
}
