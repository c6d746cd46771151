import { beforeEach, expect, test, vi } from 'vitest'
import type { UnknownRecord } from '../../../../../shared/records.ts'
import { blankState } from '../../../services/cp-state.ts'
import { cpStateStore } from '../../../services/cp-state-store.ts'
import { CPFolderStore } from '../folder-store.ts'
import { applyResourceConfigs, resourceConfig } from './resource-configs.ts'

// Hoisted code runs before the static imports, so the fake bridge is loaded ahead of the services.
await vi.hoisted(() => import('../../../services/fake-bridge.ts'))

let folders: CPFolderStore
let winds: unknown[]

beforeEach(() => {
  Object.assign(cpStateStore.state, blankState())
  folders = new CPFolderStore('backgrounds', { defaultTriggerEnabled: false })
  winds = []
})

function apply(...configs: readonly UnknownRecord[]): void {
  // `isSet` is computed once per call, so wind saved by one import counts as set in the next.
  applyResourceConfigs({ folders, wind: { isSet: winds.length > 0, save: wind => winds.push(wind) } }, configs)
}

function config(name: string, members: readonly string[], more: UnknownRecord = {}): UnknownRecord {
  const data = { type: 'backgroundFolder', id: `of ${name}`, name, members }
  return { domain: 'backgrounds', id: `of ${name}`, data, ...more }
}

const official = { source: 'official_live_preset' }
const shown = () => folders.getFolders().map(({ id, name }) => [name, ...folders.getMembers('', id)])

test('importing a background folder twice gives one folder with the members of both', () => {
  apply(config('Seasons', ['snow', ' beach ', '']))
  // This id differs from the first one, so the folder is found by its name, despite the space and
  // the lower case.
  apply(config(' seasons', ['beach', 'city']))
  expect(shown()).toEqual([['Seasons', 'snow', 'beach', 'city']])
  // The store's default is false, but the config has no `triggerEnabled`, which counts as on.
  expect(folders.getFolders()[0]?.triggerEnabled).toBe(true)
})

test('a package leaves the folders of the user alone, and finds its own ones again', () => {
  folders.createFolder('', 'Seasons')
  folders.createFolder('', 'tvr_seasons')
  // The first package creates `TVR_Seasons_2`, since both other names are taken. The next two find
  // it by the stored `configId`, and the repeated snow adds nothing.
  for (const member of ['snow', 'city', 'snow']) apply(config('Seasons', [member], official))
  expect(shown()).toEqual([['Seasons'], ['tvr_seasons'], ['TVR_Seasons_2', 'snow', 'city']])
})

test('an import does not change the settings of the user’s background folder', () => {
  apply(config('Seasons', ['snow']))
  const [folder] = folders.getFolders()
  folders.toggleTrigger('', folder?.id ?? '')
  apply(config('Seasons', ['city'], { preserveExisting: false }))
  expect([folders.getFolders()[0]?.triggerEnabled, shown()]).toEqual([false, [['Seasons', 'snow', 'city']]])
})

test('an import brings the wind settings, and skips damaged records', () => {
  const wind = { domain: 'physicsWind', data: { baseWind: 3 } }
  // Only the first record has an effect: the others lack data, a domain or a name.
  apply(wind, { domain: 'physicsWind' }, { data: {} }, config(' ', ['x']))
  apply({ ...wind, data: { baseWind: 99 }, preserveExisting: false })
  expect([winds, shown()]).toEqual([[{ baseWind: 3 }], []])
})

test('an exported background folder has its members after the import', () => {
  apply(config('Seasons', ['snow', 'city']))
  const id = folders.getFolders()[0]?.id ?? ''
  const sent = resourceConfig(folders, { id, type: 'backgroundFolder', name: 'Seasons' })
  const before = shown()
  folders.deleteFolder('', id)
  // A null in `sent` would become a record without data, which is ignored, so the comparison below
  // would fail.
  apply(sent ?? {})
  expect(shown()).toEqual(before)
  expect(resourceConfig(folders, { id: 'snow', type: 'background', name: 'snow' })).toBeNull()
})
