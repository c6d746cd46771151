import { isRecord, recordOf, type UnknownRecord } from '../../../../../shared/records.ts'
import type { Panel } from '../../control-panel/panel.ts'
import { kindOfDomain } from '../../control-panel/tab-definitions.ts'
import { type Dependency, payloadFileOf } from '../dependencies.ts'
import { findExistingProtectedRuntimeRecord } from './live-assets.ts'
import { isProtectedDependency } from './protection.ts'

/** The way by which an asset comes to its place. */
export type Road =
  /** It is there. */
  | { readonly kind: 'live'; readonly record: UnknownRecord }
  /** The backend installs it: encrypted, or as a part of an item scene. */
  | { readonly kind: 'protected' | 'scene' }
  /** It has no file, and becomes a record of the control panel. */
  | { readonly kind: 'setting' }
  /** Played where the package has it. */
  | { readonly kind: 'audio' }
  | { readonly kind: 'model' | 'file' }
  /** The package should have its file, and does not. */
  | { readonly kind: 'missing' }
  | null

export function roadOf(panel: Panel, dependency: Dependency): Road {
  const { asset, listed } = dependency
  const { domain } = listed
  const hasFile = payloadFileOf(dependency) !== ''
  const isPlain = domain === 'audio' || kindOfDomain(domain)?.hasFiles === true
  // A model may be there anyway, and the show itself tells of its music
  const withoutFile = isPlain && domain !== 'models' && domain !== 'audio' ? ({ kind: 'missing' } as const) : null
  if (isProtectedDependency(asset)) {
    const record = findExistingProtectedRuntimeRecord(panel, dependency) ?? earlierRecord(listed)
    if (record) return { kind: 'live', record }
    return hasFile && isPlain ? { kind: 'protected' } : withoutFile
  }
  const isBinding = domain === 'items' && recordOf(asset.configData).type === 'itemSceneBinding'
  if (domain === 'webCompositions' || isBinding) return hasFile ? { kind: 'scene' } : null
  if (domain === 'cameras' || domain === 'colorOverlay') return isRecord(listed.configData) ? { kind: 'setting' } : null
  if (!hasFile) return withoutFile
  if (!isPlain) return null
  if (domain === 'audio') return { kind: 'audio' }
  return { kind: domain === 'models' ? 'model' : 'file' }
}

/** Of a protected asset that an earlier installation has brought in. */
function earlierRecord({
  assetId,
  installStatus,
  installedResourceId,
  installedRuntimeName,
}: Dependency['listed']): UnknownRecord | null {
  const [id, name] = [installedResourceId || installedRuntimeName, installedRuntimeName || installedResourceId]
  if (installStatus !== 'registered' || !id) return null
  const marks = { success: true, installedAsProtected: true, runtimeReady: true, reused: true }
  return { ...marks, assetId, installedResourceId: id, runtimeName: name }
}
