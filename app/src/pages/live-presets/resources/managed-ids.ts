import { recordOf, type UnknownRecord } from '../../../../../shared/records.ts'
import { OfficialCameraGuides } from '../../control-panel/cameras/guides/official-guides.ts'

/** Turns any text into a name that can be used in file names. */
export function managedDependencyKey(value: unknown, fallback = 'asset'): string {
  const key = String(value ?? '')
    .trim()
    // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what Windows forbids
    .replace(/[<>:"/\\|?*\u0000-\u001f]+/g, '_')
    .replace(/\s+/g, '_')
    .replace(/^_+|_+$/g, '')
    .replace(/[. ]+$/, '')
    .slice(0, 80)
  return key || fallback
}

/**
 * Returns a camera's key, which is the same in all packages and versions, so that the position that the user has saved
 * stays.
 */
export function officialCameraDependencyKey(dependency: UnknownRecord, fallback: unknown = ''): string {
  const config = recordOf(dependency.configData ?? dependency.data)
  const registered = recordOf(recordOf(dependency.assetRegistry).configData)
  const marked = [recordOf(config.meta), recordOf(registered.meta), recordOf(dependency.meta), dependency, config]
  const { title, name, installedResourceId, installedRuntimeName, assetId, id } = dependency
  const candidates = [
    OfficialCameraGuides.resolve(dependency, config, registered)?.safeKey,
    ...[...marked, registered].map(({ officialCameraKey }) => officialCameraKey),
    config.id,
    registered.id,
    fallback,
    config.name,
    registered.name,
    ...[title, name, installedResourceId, installedRuntimeName, assetId, id],
  ]
  return firstKey(candidates) || 'camera'
}

/** Returns the id of an asset that has no file, such as a camera or light. */
export function managedDependencyId(domain: string, dependency: UnknownRecord, fallback: unknown): string {
  if (domain === 'cameras') return officialCameraDependencyKey(dependency, fallback)
  const { name, title, assetId, id } = dependency
  return managedDependencyKey([fallback, name, title, assetId, id, domain].find(Boolean))
}

function firstKey(values: readonly unknown[]): string {
  return values.map(value => managedDependencyKey(value, '')).find(Boolean) ?? ''
}
