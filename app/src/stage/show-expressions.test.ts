import { beforeEach, expect, test, vi } from 'vitest'

vi.hoisted(() => import('../services/fake-bridge.ts'))

import { CPPlaybackCleanup } from '../pages/control-panel/workflow/cleanup/playback-cleanup.ts'
import { type FakeHost, fakeStage } from '../pages/control-panel/workflow/fake-host.ts'
import { normalizedStep } from '../pages/control-panel/workflow/normalize.ts'

vi.mock('../utils/toast.ts')

/** A simulated expression, whose hotkey turns it on and off. */
interface Smile {
  isOn: boolean
  isRefused: boolean
  /** Milliseconds until VTube Studio executes the hotkey. */
  delay: number
  /** Milliseconds until the expression turns itself off. */
  lasts?: number
}

let host: FakeHost
let smile: Smile

beforeEach(() => {
  host = fakeStage()
  smile = { isOn: false, isRefused: false, delay: 0 }
  CPPlaybackCleanup.save({ enabled: false })
})

/** Simulates the expressions tab. */
function showModel(staysOn: boolean) {
  const hotkey = { hotkeyID: 'smile', name: 'Smile', file: 'smile.exp3.json', type: 'ToggleExpression', staysOn }
  const known = { ...hotkey, triggers: { Trigger1: '', Trigger2: '', Trigger3: '' }, active: false }
  Object.assign(host.cp, { hotkeys: [known] })
  Object.assign(host.tabs.get('expressions') ?? {}, {
    async catchUp() {
      known.active = smile.isOn
    },
    async triggerHotkeyForWorkflow() {
      known.active = !known.active
      await new Promise(resolve => setTimeout(resolve, smile.delay))
      if (smile.isRefused) known.active = !known.active
      else smile.isOn = !smile.isOn
      if (smile.lasts) setTimeout(() => (smile.isOn = false), smile.lasts)
      return { success: !smile.isRefused }
    },
  })
}

const pass = (milliseconds: number) => vi.advanceTimersByTimeAsync(milliseconds)
const at = (milliseconds: number, event: () => void) => setTimeout(event, milliseconds)

/** Plays a 3 s loop four times, with a smile from 1.0 to 2.0 s, and checks for the smile twice in each round. */
async function smiles(): Promise<string> {
  const step = { type: 'expression', moduleId: 'expressions', targetId: 'smile', durationMs: 1000 }
  const steps = [1000, 2000].map(startMs => normalizedStep({ ...step, startMs }))
  const { id } = host.store.createScript()
  host.store.updateScript(id, { steps, meta: { loopPlayback: true } })
  void host._runScript()
  const seen: string[] = []
  await pass(1500)
  for (let look = 0; look < 8; look += 1) {
    seen.push(smile.isOn ? 'on' : 'off')
    await pass(look % 2 === 0 ? 1000 : 2001)
  }
  host._stopRun()
  return seen.join(' ')
}

test.each<readonly [what: string, event: () => void, seen: string]>([
  ['nothing goes wrong', () => {}, 'on off on off on off on off'],
  [
    'a window stands open in VTube Studio',
    () => {
      at(500, () => (smile.isRefused = true))
      at(1200, () => (smile.isRefused = false))
    },
    'off off on off on off on off',
  ],
  ['the user has pressed the hotkey before', () => at(500, () => (smile.isOn = true)), 'on off on off on off on off'],
  ['the user presses the hotkey, too', () => at(2600, () => (smile.isOn = true)), 'on off on off on off on off'],
  [
    'the model is loaded anew while it smiles',
    () => at(1200, () => (smile.isOn = false)),
    'off off on off on off on off',
  ],
  [
    'VTube Studio is silent for longer than the smile',
    () => {
      smile.delay = 2500
      at(3000, () => (smile.delay = 0))
    },
    'off off on off on off on off',
  ],
])('a show goes on smiling at its times when %s', async (_what, event, seen) => {
  showModel(true)
  event()
  expect(await smiles()).toBe(seen)
})

/** Plays steps such as `camera close-up`, one per second, and returns whether the model smiles afterwards. */
async function smilesAfter(...steps: readonly string[]): Promise<boolean> {
  const { id } = host.store.createScript()
  const moduleIds = { expression: 'expressions', camera: 'cameras' }
  host.store.updateScript(id, {
    steps: steps.map((text, index) => {
      const [type, targetId] = text.split(' ')
      const moduleId = moduleIds[type as keyof typeof moduleIds]
      return normalizedStep({ type, moduleId, targetId, startMs: 1000 * (index + 1) })
    }),
  })
  void host._runScript()
  await pass(1000 * steps.length + 2000)
  return smile.isOn
}

test.each([
  ['before its next step', 0],
  ['after its next step', 1500],
  ['while VTube Studio is answering its next step', 1100],
])('a smile that a camera has left on goes with its next step when the camera arrives %s', async (_when, moveMs) => {
  showModel(true)
  const { _store, ...tab } = host.tabs.get('cameras') as never as { _store: object }
  const getCamera = () => ({ expressionIds: ['smile.exp3.json'], timeInSeconds: 1 })
  const restoreCamera = async () => {
    smile.isOn = true
    smile.delay = 200
    await new Promise(resolve => setTimeout(resolve, moveMs))
  }
  Object.assign(host.tabs.get('cameras') ?? {}, { ...tab, _store: { ..._store, getCamera }, restoreCamera })
  expect(await smilesAfter('camera close-up', 'expression smile')).toBe(false)
})

test('a smile comes again after the show has turned all expressions off', async () => {
  showModel(true)
  const clear = { hotkeyID: 'clear', type: 'RemoveAllExpressions', file: '', active: false }
  const { triggerHotkeyForWorkflow: press } = host.tabs.get('expressions') as never as {
    triggerHotkeyForWorkflow: (id: string) => Promise<object>
  }
  Object.assign(host.cp, { hotkeys: [...host.cp.hotkeys, clear] })
  Object.assign(host.tabs.get('expressions') ?? {}, {
    async triggerHotkeyForWorkflow(id: string) {
      if (id !== 'clear') return press(id)
      smile.isOn = false
      for (const hotkey of host.cp.hotkeys) hotkey.active = false
      return { success: true }
    },
  })
  expect(await smilesAfter('expression smile', 'expression clear', 'expression smile')).toBe(true)
})

/** Plays three rounds of a smile from 1.0 to 2.0 s, and returns what viewers see of each at 1.5 and 2.5 s. */
async function watchRounds(disturb: (round: number) => void): Promise<readonly string[]> {
  const step = { type: 'expression', moduleId: 'expressions', targetId: 'smile', durationMs: 300 }
  const { id } = host.store.createScript()
  host.store.updateScript(id, { steps: [1000, 2000].map(startMs => normalizedStep({ ...step, startMs })) })
  const rounds: string[] = []
  for (let round = 0; round < 3; round += 1) {
    void host._runScript()
    await pass(1500)
    const middle = smile.isOn
    await pass(1000)
    rounds.push(`${middle} ${smile.isOn}`)
    await pass(1000)
    disturb(round)
  }
  return rounds
}

test('a show that was stopped while the model smiled does the same the next time', async () => {
  showModel(true)
  const seen = await watchRounds(round => {
    smile.isOn = round === 0
    if (round !== 0) return
    const script = host._currentScript()
    if (script) script.playheadMs = 0
  })
  expect(seen).toEqual(['true false', 'true false', 'true false'])
})

test('a show that starts behind its first smile turns it off at the second', async () => {
  showModel(true)
  smile.isOn = true
  const step = { type: 'expression', moduleId: 'expressions', targetId: 'smile', durationMs: 300 }
  const { id } = host.store.createScript()
  const steps = [1000, 2000].map(startMs => normalizedStep({ ...step, startMs }))
  host.store.updateScript(id, { steps, playheadMs: 1500 })
  void host._runScript()
  await pass(400)
  expect(smile.isOn).toBe(true)
  await pass(1000)
  expect(smile.isOn).toBe(false)
})

test('an expression that ends by itself comes with each of its steps', async () => {
  showModel(false)
  smile.lasts = 600
  expect(await smiles()).toBe('on on on on on on on on')
})
