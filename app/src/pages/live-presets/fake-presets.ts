import type { LivePresetSummary, PresetDependency } from '../../../bridge/live-presets.ts'

/** For tests: an asset as the package store lists it, with a file of the same name. */
export function assetOf(domain: string, assetId: string, members: object = {}): PresetDependency {
  const file = `D:/Presets/stage/${domain}/${assetId}`
  return {
    packageId: 'stage',
    assetId,
    domain,
    title: assetId,
    payload: { originalName: assetId },
    resolvedPayloadPath: file,
    resolvedPreview: { payload: file },
    ...members,
  }
}

/** For tests: a setting of the control panel, which has no file. */
export function settingOf(domain: string, assetId: string, configData: object): PresetDependency {
  return assetOf(domain, assetId, { payload: {}, resolvedPayloadPath: '', resolvedPreview: {}, configData })
}

export function presetOf(dependencyAssets: readonly PresetDependency[], members: object = {}): LivePresetSummary {
  return {
    livePresetId: 'show',
    title: 'Show',
    packageId: 'stage',
    packageVersion: '1',
    package: { packageId: 'stage', version: '1', publisher: null },
    publisher: null,
    folder: '',
    dependencyAssets,
    resolvedPreview: {},
    resolvedCover: {},
    isDamaged: false,
    ...members,
  }
}
