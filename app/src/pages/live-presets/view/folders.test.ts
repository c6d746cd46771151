/*
 * Checks how folders and positions are read from the differing fields of presets, and how folders
 * and presets are then sorted. The presets come from a helper that adds just the fields a case is
 * about, so each expectation can be traced to them.
 */
import { expect, test } from 'vitest'
import { presetOf } from '../fake-presets.ts'
import { filteredLivePresets, folderChoices, presetFolder } from './folders.ts'

const filed = (livePresetId: string, members: object) => presetOf([], { livePresetId, ...members })

test.each([
  [{ folder: ' Stage ' }, { id: 'Stage', name: 'Stage', order: null }],
  [{ folder: { id: 7, name: 'Stage', order: 3 } }, { id: '7', name: 'Stage', order: 3 }],
  [
    { folder: {}, folderId: 'f1', meta: { folderName: 'Chat' } },
    { id: 'f1', name: 'Chat', order: null },
  ],
  [{ meta: { category: 'Chat', folderOrder: '2' } }, { id: 'Chat', name: 'Chat', order: 2 }],
  [
    { folderName: 'Chat', folderOrder: -1 },
    { id: 'Chat', name: 'Chat', order: null },
  ],
  [{ folderOrder: 1 }, { id: '', name: '', order: 1 }],
])('a preset with %j is in folder %j', (members, folder) => {
  expect(presetFolder(filed('one', members))).toEqual(folder)
})

test('preset folders are sorted by the lowest order that a preset gives, those without one last', () => {
  const presets = [
    filed('a', { folder: 'Chat' }),
    filed('b', { folder: { id: 's', name: 'Stage', order: 5 } }),
    filed('c', { folder: 'Games', folderOrder: 4 }),
    filed('d', { folder: { id: 's', name: 'Another name', order: 2 } }),
    filed('e', {}),
  ]
  // `s` takes the lower of 5 and 2 but keeps its first name, so it precedes `Games` with 4. `Chat`
  // has no order and comes last; preset `e` has no folder and adds no choice.
  const names = folderChoices(presets).map(({ key, name }) => `${key} ${name}`)
  expect(names).toEqual(['s Stage', 'Games Games', 'Chat Chat'])
})

test('presets are sorted by their order, equal ones as in their packages', () => {
  const presets = [
    filed('second', { displayOrder: '2' }),
    filed('none', {}),
    filed('no number', { displayOrder: 'first', order: 0 }),
    filed('before all', { displayOrder: '', order: -1, folder: 'Stage' }),
    filed('first', { meta: { displayOrder: 1 }, folder: 'Stage' }),
  ]
  const shown = (folder: string) => filteredLivePresets(presets, folder).map(({ livePresetId }) => livePresetId)
  // The ranks are -1, 1 and 2, then the maximum twice. `first` is set but isn't a number, so
  // `order: 0` is not consulted.
  expect(shown('all')).toEqual(['before all', 'first', 'second', 'none', 'no number'])
  expect(shown('Stage')).toEqual(['before all', 'first'])
})
