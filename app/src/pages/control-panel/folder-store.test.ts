/*
 * Exercises the folder store on the real `cpStateStore`, which the stores share. The state is
 * blanked before each test, so folders from one test don't count as duplicates in the next. Most
 * tests fill a store through `storeWith` and then compare what the public methods return,
 * including the order after a move.
 */
import { beforeEach, expect, test } from 'vitest'
import { blankState } from '../../services/cp-state.ts'
import { cpStateStore } from '../../services/cp-state-store.ts'
import { CPFolderStore } from './folder-store.ts'

beforeEach(() => {
  // Overwrites the fields in place, so code that holds the state object sees the blank values as
  // well.
  Object.assign(cpStateStore.state, blankState())
})

function storeWith(...names: readonly string[]) {
  const store = new CPFolderStore('items')
  const ids = names.map(name => {
    const created = store.createFolder('__global__', name)
    // A refused name leaves its reason here, so `ids` keeps the same positions as `names`.
    return created.success ? created.folder.id : created.reason
  })
  return { store, ids, names: () => store.getFolders().map(folder => folder.name) }
}

test.each([
  [' work ', 'duplicate'],
  ['  ', 'empty'],
])('a folder cannot be called "%s"', (name, reason) => {
  const { store, ids } = storeWith('Work', 'Play')
  expect(store.createFolder('__global__', name)).toEqual({ success: false, reason })
  // Renames 'Play', at index 1. ' work ' still clashes with 'Work', since outer spaces and case
  // don't make a name different.
  expect(store.renameFolder('__global__', ids[1] ?? '', name)).toEqual({ success: false, reason })
})

test('a folder may take its own name in other letters', () => {
  const { store, ids, names } = storeWith('Work')
  expect(store.renameFolder('__global__', ids[0] ?? '', 'WORK')).toEqual({ success: true })
  expect(names()).toEqual(['WORK'])
})

test.each([
  [0, 2, ['B', 'C', 'A', 'D']],
  [3, 1, ['A', 'D', 'B', 'C']],
  [1, 1, ['A', 'B', 'C', 'D']],
])('folder %i dropped on folder %i', (from, to, order) => {
  const { store, ids, names } = storeWith('A', 'B', 'C', 'D')
  // 'A' dropped on 'C' (0 to 2) lands at index 2, behind 'C'; 'D' dropped on 'B' (3 to 1) lands at
  // index 1, before it. A drop on itself must report false.
  expect(store.moveFolder('__global__', ids[from] ?? '', ids[to] ?? '')).toBe(from !== to)
  expect(names()).toEqual(order)
  expect(store.getFolders().map(folder => folder.order)).toEqual([0, 1, 2, 3])
})

test('members are referred to once, and go with their folder', () => {
  const { store, ids } = storeWith('A')
  const id = ids[0] ?? ''
  store.addMember('__global__', id, 'hat')
  store.addMember('__global__', id, 'hat')
  // `getMembers` returns a copy, so this push must not show up in the store.
  store.getMembers('__global__', id).push('not stored')
  expect(store.getMembers('__global__', id)).toEqual(['hat'])
  expect(store.deleteFolder('__global__', id)).toBe(true)
  expect(store.getMembers('__global__', id)).toEqual([])
})

test('an early folder without the mark counts as one that runs', () => {
  const { store, ids } = storeWith('A')
  // `getFolder` returns the stored folder itself, so the deletion takes effect in the store.
  delete store.getFolder('__global__', ids[0] ?? '')?.triggerEnabled
  expect(store.toggleTrigger('__global__', ids[0] ?? '')).toBe(false)
  expect(store.toggleTrigger('__global__', 'gone')).toBeNull()
})

test('each model has its own folders, and finds them again after a restart', () => {
  const store = new CPFolderStore('expressions', { modelScoped: true })
  store.createFolder('kohaku', 'Faces')
  expect(store.getFolders('yuzu')).toEqual([])
  // A second store with the same key takes its folders from the shared state, not from the first
  // store.
  const later = new CPFolderStore('expressions', { modelScoped: true })
  expect(later.getFolders('kohaku').map(folder => folder.name)).toEqual(['Faces'])
})
