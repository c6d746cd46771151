import { isRecord, type UnknownRecord } from '../../../../../shared/records.ts'
import type { CPFolderStore } from '../folder-store.ts'
import type { TabResource } from '../resource.ts'
import type { ResourceConfig } from '../share/resource-configs.ts'
import { applyFolderConfigs, folderConfig } from './folder-configs.ts'
import type { PhysicsWind } from './wind/physics-wind.ts'

/** Returns the wind's settings or a folder for bundles and packages. Null for a background, which is a file. */
export function resourceConfig(folders: CPFolderStore, resource: TabResource): ResourceConfig | null {
  const { id, type, name, raw = {} } = resource
  if (type === 'physicsWind') return { domain: 'physicsWind', id, type, data: structuredClone(raw) }
  return type === 'backgroundFolder' ? folderConfig(folders, id, name) : null
}

export interface ConfiguredParts {
  readonly folders: CPFolderStore
  readonly wind: Pick<PhysicsWind, 'save' | 'isSet'>
}

/**
 * Applies wind settings and folders of an imported bundle or package. Wind settings that the user has chosen are kept.
 */
export function applyResourceConfigs({ folders, wind }: ConfiguredParts, configs: readonly unknown[]): void {
  const usable = configs
    .filter(isRecord)
    .flatMap(config => (isRecord(config.data) ? { ...config, data: config.data } : []))
  for (const { domain, data } of usable as readonly ConfigWithData[]) {
    if (domain === 'physicsWind' && !wind.isSet) wind.save(data)
  }
  const isFolder = ({ domain, type, data }: ConfigWithData) =>
    domain === 'backgrounds' && [type, data.type].includes('backgroundFolder')
  applyFolderConfigs(folders, usable.filter(isFolder))
}

interface ConfigWithData extends UnknownRecord {
  readonly data: UnknownRecord
}
