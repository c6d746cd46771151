/*
 * Tests how model cards get their state from the live model and the running launch, and how the
 * live model is found in the list. Both tables run on small made-up lists of models.
 */
import { expect, test } from 'vitest'
import { cardStates, type RunningLaunch } from './card-state.ts'
import { modelEntry } from './fake-models.ts'
import { findLiveEntry } from './live-model.ts'

/**
 * The cast turns the mapped array into a tuple of three, so that no entry has a type that may be
 * undefined.
 */
const [inky, mochi, yuzu] = ['Inky', 'Mochi', 'Yuzu'].map(name => modelEntry(name)) as [
  ReturnType<typeof modelEntry>,
  ReturnType<typeof modelEntry>,
  ReturnType<typeof modelEntry>,
]

// The columns are the case, the name of the live model (empty for none), the launch, and the
// expected states of Inky, Mochi and Yuzu in that order. A launch hides `live` on its own card
// until its step is `arrived`. In the last row the launch holds a different object with another
// path, so its card must be found again.
test.each<[string, string, RunningLaunch | null, string]>([
  ['nothing happens', 'Inky', null, 'live idle idle'],
  ['another model is on its way', 'Inky', { entry: mochi, step: 'working' }, 'live launching idle'],
  ['VTube Studio asks its user', '', { entry: mochi, step: 'asking' }, 'idle asking idle'],
  [
    'it has taken the model, but still shows the other',
    'Inky',
    { entry: mochi, step: 'arrived' },
    'live launching idle',
  ],
  ['it shows the new one', 'Mochi', { entry: mochi, step: 'arrived' }, 'idle live idle'],
  ['the model on stage is launched again', 'Mochi', { entry: mochi, step: 'working' }, 'idle launching idle'],
  ['the list was read anew', '', { entry: { ...mochi, path: 'E:\\Mochi' }, step: 'working' }, 'idle launching idle'],
])('model cards show what is live and what is launching while %s', (_case, live, launch, expected) => {
  const models = [inky, mochi, yuzu]
  const shown = models.find(({ name }) => name === live)
  const stateOf = cardStates(models, { live: shown ? { id: shown.id, name: live } : null, launch })
  expect(models.map(stateOf).join(' ')).toBe(expected)
})

// The columns are the case, the reported id and name, and the entry expected.
test.each([
  ['its id, whatever it is called here', 'i1', 'Renamed', 'plain'],
  ['its id and name, when a copy still has the same id', 'i1', 'Copy', 'copy'],
  ['its name, when it is encrypted', 'other', 'Plain', 'encrypted'],
  ['its name, when it had no id yet at the scan', 'other', 'New', 'new'],
  ['nothing, when only the name agrees', 'other', 'Copy', undefined],
])('the card of the model that VTube Studio shows is found by %s', (_case, id, name, expected) => {
  // Two entries share the id `i1` and two share the name `Plain`, so neither value alone
  // identifies a model.
  const models = [
    modelEntry('plain', { id: 'i1', model_name: 'Plain' }),
    modelEntry('copy', { id: 'i1', model_name: 'Copy' }),
    modelEntry('encrypted', { source_type: 'encrypted', model_name: 'Plain' }),
    modelEntry('new', { model_name: 'New' }),
  ]
  // `Copy` with a foreign id finds nothing, because that entry has an id of its own that
  // disagrees.
  expect(findLiveEntry(models, { id, name })?.name).toBe(expected)
})
