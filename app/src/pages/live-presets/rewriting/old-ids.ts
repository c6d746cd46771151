import { firstFilledText, recordOf, type UnknownRecord } from '../../../../../shared/records.ts'
import type { Dependency } from '../dependencies.ts'
import type { InstalledAssetRecord } from '../install/install-records.ts'

/** Returns all names that the author's control panel may have used for an asset. */
export function workflowDependencyOldIds(
  { asset, listed }: Dependency,
  installed: InstalledAssetRecord | null,
): ReadonlySet<string> {
  const both = (read: (record: UnknownRecord) => unknown) => [read(asset), read(listed)]
  const config = (name: string) => both(({ configData }) => recordOf(configData)[name])
  const payload = recordOf(asset.payload ?? listed.payload)
  const sources = [
    ...both(({ assetId }) => assetId),
    ...both(({ id }) => id),
    ...both(({ installedResourceId }) => installedResourceId),
    ...both(({ installedRuntimeName }) => installedRuntimeName),
    ...['id', 'audioId', 'name', 'fileName'].flatMap(config),
    installed?.requestedName,
    installed?.targetName,
    ...both(({ title }) => title),
    ...both(({ name }) => name),
    payload.originalName || recordOf(payload.encryption).originalName,
    ...both(({ payloadPath }) => payloadPath),
  ]
  const names = sources.flatMap(spellingsOf)
  const domains = both(({ domain }) => domain)
  const bare = [
    ...(domains.includes('backgrounds') ? names.map(withoutExtension) : []),
    ...(domains.includes('effects') ? names.map(effectName) : []),
  ]
  return new Set([...names, ...bare])
}

/** Returns a resource's name in all forms that workflows use: as path, as file name, and without extension. */
export function spellingsOf(value: unknown): readonly string[] {
  const text = firstFilledText(value)
  if (text === '') return []
  const path = text.replaceAll('\\', '/')
  const file = path.slice(path.lastIndexOf('/') + 1)
  return [text, path, file, file.replace(/\.effects\.json$/i, ''), withoutExtension(file)].filter(Boolean)
}

export function withoutExtension(name: string): string {
  return name.replace(/\.[^.]*$/, '')
}

/** Returns the name of an effect preset without its extension, which is `.effects.json`. */
export function effectName(name: string): string {
  return name.replace(/\.effects\.json$/i, '').replace(/\.json$/i, '')
}
