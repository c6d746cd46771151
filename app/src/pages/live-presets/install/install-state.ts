/*
 * Works out which install state an asset shows before its preset is used, as a label and a hint in
 * the user's language. It installs nothing: the state follows from the asset's stored status,
 * file, domain and config data. The checks run in order and the first match decides.
 */
import { rulesOfDomain } from '../../../../../shared/asset-domains.ts'
import { firstFilledText, isRecord, recordOf } from '../../../../../shared/records.ts'
import type { PresetDependency } from '../../../../bridge/live-presets.ts'
import { i18n } from '../../../services/i18n.ts'
import { dependencyOf, payloadFileOf } from '../dependencies.ts'
import { isProtectedDependency } from './protection.ts'

export interface DependencyInstallState {
  readonly code: StateCode
  readonly label: string
  /** Says what happens to the asset when the preset is used. */
  readonly hint: string
}

const labels = {
  protected: 'livePresets.protectedDependency',
  registered: 'livePresets.registered',
  plain_registerable: 'livePresets.plainRegisterable',
  plain_installable: 'livePresets.plainInstallable',
  cached: 'livePresets.cached',
  unknown: 'livePresets.statusUnknown',
} as const

/**
 * Derived from the table, so a new state can't be used before it has a label.
 */
type StateCode = keyof typeof labels

const settingHints: Readonly<Record<string, string>> = {
  cameras: 'livePresets.cameraRegisterHint',
  colorOverlay: 'livePresets.lightRegisterHint',
}

export function dependencyInstallState(dependency: PresetDependency): DependencyInstallState {
  const [code, hint] = stateOf(dependency)
  return { code, label: i18n.t(labels[code]), hint: i18n.t(hint) }
}

function stateOf(dependency: PresetDependency): readonly [code: StateCode, hint: string] {
  const { asset, listed } = dependencyOf(dependency)
  // Lower case makes `Registered` and `registered` the same status.
  const status = firstFilledText(listed.installStatus, asset.installStatus).toLowerCase()
  const file = payloadFileOf({ asset, listed }) || firstFilledText(asset.payloadPath, recordOf(asset.payload).path)
  // Comes before the status check, so an encrypted asset shows as protected even once it is
  // registered.
  if (isProtectedDependency(asset)) return ['protected', 'livePresets.protectedDependencyHint']
  if (status === 'registered' || status === 'installed') return ['registered', 'livePresets.registeredHint']
  // Undefined for domains without a hint of their own; these go on to the file check.
  const registers = isRecord(listed.configData) && settingHints[listed.domain]
  if (registers) return ['plain_registerable', registers]
  const payload = rulesOfDomain(listed.domain)?.payload
  // With a file, a `cached` status changes just the hint. Without one, the same status leads to
  // the `cached` state below.
  if (file && payload && payload !== 'record') {
    return ['plain_installable', status === 'cached' ? 'livePresets.cachedCopyHint' : 'livePresets.copyRegisterHint']
  }
  return status === 'cached' || isRecord(listed.assetRegistry)
    ? ['cached', 'livePresets.cachedHint']
    : ['unknown', 'livePresets.registryMissingHint']
}
