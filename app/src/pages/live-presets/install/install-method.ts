import { isPanelSetting, rulesOfDomain } from '../../../../../shared/asset-domains.ts'
import { isRecord, recordOf, type UnknownRecord } from '../../../../../shared/records.ts'
import type { Panel } from '../../control-panel/panel.ts'
import { type Dependency, payloadFileOf } from '../dependencies.ts'
import { findExistingProtectedRuntimeRecord } from './live-assets.ts'
import { isProtectedDependency } from './protection.ts'

/** How an asset gets installed. Null if there is nothing to do. */
export type InstallMethod =
  /** VTube Studio already has the asset. */
  | { readonly kind: 'live'; readonly record: UnknownRecord }
  /** The backend installs an encrypted asset, or a file of an item scene. */
  | { readonly kind: 'protected' | 'scene' }
  /** The asset has no file: the control panel stores it as a setting. */
  | { readonly kind: 'setting' }
  /** Music is played from the package's own folder. */
  | { readonly kind: 'audio' }
  | { readonly kind: 'model' | 'file' }
  /** The package lacks the asset's file. */
  | { readonly kind: 'missing' }
  | null

export function installMethodOf(panel: Panel, dependency: Dependency): InstallMethod {
  const { asset, listed } = dependency
  const { domain } = listed
  const hasFile = payloadFileOf(dependency) !== ''
  const payload = rulesOfDomain(domain)?.payload
  const isPlain = payload === 'file' || payload === 'music'
  // A missing model may be installed already, and the run itself warns about missing music
  const withoutFile = payload === 'file' && domain !== 'models' ? ({ kind: 'missing' } as const) : null
  if (isProtectedDependency(asset)) {
    const record = findExistingProtectedRuntimeRecord(panel, dependency) ?? earlierRecord(listed)
    if (record) return { kind: 'live', record }
    return hasFile && isPlain ? { kind: 'protected' } : withoutFile
  }
  const isBinding = domain === 'items' && recordOf(asset.configData).type === 'itemSceneBinding'
  if (payload === 'page' || isBinding) return hasFile ? { kind: 'scene' } : null
  if (isPanelSetting(domain)) return isRecord(listed.configData) ? { kind: 'setting' } : null
  if (!hasFile) return withoutFile
  if (!isPlain) return null
  if (payload === 'music') return { kind: 'audio' }
  return { kind: domain === 'models' ? 'model' : 'file' }
}

/** Returns the record of an encrypted asset from an earlier installation, or null. */
function earlierRecord({
  assetId,
  installStatus,
  installedResourceId,
  installedRuntimeName,
}: Dependency['listed']): UnknownRecord | null {
  const [id, name] = [installedResourceId || installedRuntimeName, installedRuntimeName || installedResourceId]
  if (installStatus !== 'registered' || !id) return null
  const installState = { success: true, installedAsProtected: true, runtimeReady: true, reused: true }
  return { ...installState, assetId, installedResourceId: id, runtimeName: name }
}
