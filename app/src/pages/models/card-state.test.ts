import { expect, test } from 'vitest'
import { cardStates, type RunningLaunch } from './card-state.ts'
import { modelEntry } from './fake-bridge.ts'

const [inky, mochi, yuzu] = ['Inky', 'Mochi', 'Yuzu'].map(name => modelEntry(name)) as [
  ReturnType<typeof modelEntry>,
  ReturnType<typeof modelEntry>,
  ReturnType<typeof modelEntry>,
]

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
])('the cards while %s', (_case, live, launch, expected) => {
  const models = [inky, mochi, yuzu]
  const shown = models.find(({ name }) => name === live)
  const stateOf = cardStates(models, { live: shown ? { id: shown.id, name: live } : null, launch })
  expect(models.map(stateOf).join(' ')).toBe(expected)
})
