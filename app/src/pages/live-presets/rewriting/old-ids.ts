import { firstFilledText, recordOf, type UnknownRecord } from '../../../../../shared/records.ts'
import type { Dependency } from '../dependencies.ts'
import type { InstalledAssetRecord } from '../install/install-records.ts'

/** Every text by which the author's own control panel may have known an asset. */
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
    ...(domains.includes('backgrounds') ? names.map(withoutEnding) : []),
    ...(domains.includes('effects') ? names.map(effectName) : []),
  ]
  return new Set([...names, ...bare])
}

/** A resource may be named by its path, its file or its name alone. */
export function spellingsOf(value: unknown): readonly string[] {
  const text = firstFilledText(value)
  if (text === '') return []
  const path = text.replaceAll('\\', '/')
  const file = path.slice(path.lastIndexOf('/') + 1)
  return [text, path, file, file.replace(/\.effects\.json$/i, ''), withoutEnding(file)].filter(Boolean)
}

export function withoutEnding(name: string): string {
  return name.replace(/\.[^.]*$/, '')
}

/** VTube Studio's presets are files with a double ending. */
export function effectName(name: string): string {
  return name.replace(/\.effects\.json$/i, '').replace(/\.json$/i, '')
}
