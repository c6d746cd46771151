/*
 * Checks what a `Stage` knows about the preset it has shown: whether its card is in use, which
 * items are the user's own, and which item scene it replaced. Tests play a preset on one `Stage`,
 * change the answers of the fake bridge or the stage, and then ask. A second `Stage` stands for a
 * restarted launcher: it has only what was stored and what VTube Studio reports. Most shows have
 * no steps to play and end at once, so the bridge alone decides what is on the stage.
 */
import { beforeEach, expect, test, vi } from 'vitest'

const { bridge } = await vi.hoisted(() => import('../services/fake-bridge.ts'))

import { itemOf, listOf } from '../pages/control-panel/items/fake-items.ts'
import type { Panel } from '../pages/control-panel/panel.ts'
import { normalizedScript, normalizedStep } from '../pages/control-panel/workflow/normalize.ts'
import { writeStored } from '../services/stored-json.ts'
import { type Show, Turn } from './show.ts'
import { loadedSceneKey, nothingKept } from './shown-preset.ts'
import { Stage } from './stage.ts'

vi.mock('../utils/toast.ts')

/**
 * Without tabs, nothing can be done through the panel.
 */
const panel = { getTab: () => undefined } as unknown as Panel
/**
 * The answers below refer to these targets: `guitar.png` is an item of the preset, while `hat.png`
 * belongs to the user.
 */
const script = normalizedScript({
  id: 'concert',
  steps: [
    { type: 'item', moduleId: 'items', targetId: 'guitar.png' },
    { type: 'itemScene', moduleId: 'items', targetId: 'snow' },
    { type: 'postfx', moduleId: 'postfx', targetId: 'Glow' },
  ],
})
const hour = 3_600_000
/**
 * Started an hour ago, so this VTube Studio was already running when a test plays its preset.
 */
const running = { success: true, vts_running: true, vts_started_at: Date.now() - hour }
const items = (fileName: string) => listOf(itemOf(fileName, ['a']))
/**
 * Its instance `b` differs from the `a` of `items`, so results show whether an id came from the
 * scene or from a single item.
 */
const scene = { name: 'TVR_LIVE_PRESET_ADVANC', instanceIDs: ['b'] }
const effects = (activeEffectCount: number) => ({ success: true, postProcessingActive: true, activeEffectCount })
const noAnswer = { success: false, reason: 'connection' }

/**
 * Without steps, a show whose playhead is at 0 completes immediately. An empty `preset` stands for
 * a workflow of the user's own.
 */
async function play(stage: Stage, preset: string) {
  await stage.play({ panel, script, prepare: async () => true, stepsFrom: async () => [] }, new Turn(preset))
}

/** Returns whether the card says "in use" after a restart of the launcher. */
async function isInUseAfterRestart(): Promise<boolean> {
  const stage = new Stage()
  const drawn: boolean[] = []
  stage.watch(() => drawn.push(stage.hasScene('own:concert')))
  // The first question is answered with false at once, because VTube Studio hasn't been asked yet.
  // It also starts the lookup.
  expect([stage.hasScene('own:concert'), stage.hasScene('own:other')]).toEqual([false, false])
  // Leaves time for another attempt when the first answer is a failure.
  await vi.advanceTimersByTimeAsync(12_000)
  expect(stage.hasScene('own:other')).toBe(false)
  // The card is drawn again as soon as VTube Studio has answered
  expect(drawn.at(-1) ?? false).toBe(stage.hasScene('own:concert'))
  return stage.hasScene('own:concert')
}

beforeEach(() => {
  vi.useFakeTimers()
  // Vitest runs the returned function after each test.
  return () => void vi.useRealTimers()
})

// The answers replace the defaults only after the preset was played. By default there is just a
// hat and no effect, so one matching item, effect or scene has to be enough by itself.
test.each<readonly [vts: string, answers: Record<string, unknown>, isInUse: boolean]>([
  ['shows its item', { cpGetItems: items('guitar.png') }, true],
  ['shows its effects', { cpGetPPState: effects(2) }, true],
  ['shows its scene', { cpGetItems: { ...items('x'), scenesOnStage: [scene] } }, true],
  ["shows only the user's own items", {}, false],
  ['is busy at first', { cpGetItems: [noAnswer, items('guitar.png')] }, true],
  ['was closed', { cpGetItems: items('guitar.png'), checkVtsRunning: { success: true, vts_running: false } }, false],
  [
    'was started again',
    { cpGetItems: items('guitar.png'), checkVtsRunning: { ...running, vts_started_at: Date.now() + hour } },
    false,
  ],
])('after a restart of the launcher, a preset is in use if VTube Studio still shows it: it %s', async (...given) => {
  const [, answers, isInUse] = given
  bridge.reset({ checkVtsRunning: running, cpGetItems: items('hat.png'), cpGetPPState: effects(0) })
  await play(new Stage(), 'own:concert')
  // Changed between the two `Stage` objects, as if it had happened while the launcher was closed.
  Object.assign(bridge.answers, answers)
  expect(await isInUseAfterRestart()).toBe(isInUse)
})

test.each<readonly [what: string, change: (stage: Stage) => unknown]>([
  ['the user has ended it', stage => stage.end('own:concert')],
  ['VTube Studio was restarted for new models', stage => stage.loseScene()],
  ['a workflow of the user was played', stage => play(stage, '')],
  ['the user has reset the scene', stage => stage.clear(async () => ({ success: true }))],
])('a preset is not in use after a restart of the launcher when %s', async (_what, change) => {
  // VTube Studio goes on showing the guitar and an effect. Only the change itself can therefore
  // make the preset count as not in use.
  bridge.reset({ checkVtsRunning: running, cpGetItems: items('guitar.png'), cpGetPPState: effects(1) })
  const stage = new Stage()
  await play(stage, 'own:concert')
  await change(stage)
  expect(await isInUseAfterRestart()).toBe(false)

  // The second half makes the change on a restarted `Stage`, which has learned of the preset from
  // storage and not by playing it.
  await play(stage, 'own:concert')
  const restarted = new Stage()
  // Asked only to start the lookup; the answer comes during the next 100 ms.
  restarted.hasScene('own:concert')
  await vi.advanceTimersByTimeAsync(100)
  expect(restarted.hasScene('own:concert')).toBe(true)
  await change(restarted)
  expect(restarted.hasScene('own:concert')).toBe(false)
})

test.each([
  ['only if a step follows', true],
  ['not if none does', false],
])(
  'after a reset during its show, a preset is in use %s, also after a restart of the launcher',
  async (_what, isInUse) => {
    bridge.reset({ checkVtsRunning: running, cpGetItems: items('guitar.png'), cpGetPPState: effects(0) })
    const stage = new Stage()
    // Keeps the show running for five seconds, so that the reset at 2000 falls into it.
    const wait = normalizedStep({ type: 'wait', moduleId: 'workflow', waitDuration: 5, startMs: 0 })
    const request = { panel, script, prepare: async () => true, stepsFrom: async () => [wait] }
    const end = stage.play(request, new Turn('own:concert'))
    await vi.advanceTimersByTimeAsync(1000)
    // Stands for a step that succeeded before the reset. What it brought is gone afterwards, so it
    // must not count.
    stage.show?.outcomes.note({ success: true })
    await vi.advanceTimersByTimeAsync(1000)
    await stage.clear(async () => ({ success: true }))
    await vi.advanceTimersByTimeAsync(1000)
    // A success after the reset puts something of the preset on the stage again.
    if (isInUse) stage.show?.outcomes.note({ success: true })
    await vi.advanceTimersByTimeAsync(10_000)
    // The reset doesn't end the show: it completes in both cases.
    expect([await end, stage.hasScene('own:concert')]).toEqual(['completed', isInUse])
    expect(await isInUseAfterRestart()).toBe(isInUse)
  },
)

// The same scene is on the stage both times. With the step for `snow`, its instance `b` is the
// preset's and nothing is kept; without that step, `b` is the user's. The guitar's `a` is never
// kept, as both scripts have it.
test("an item scene belongs to the last preset only if the preset has one, and is the user's otherwise", async () => {
  bridge.reset({ checkVtsRunning: running, cpGetItems: { ...items('guitar.png'), scenesOnStage: [scene] } })
  const stage = new Stage()
  const ownItems: (readonly string[])[] = []
  for (const steps of [script.steps, script.steps.filter(({ type }) => type !== 'itemScene')]) {
    const request = { panel, script: { ...script, steps }, prepare: async () => true, stepsFrom: async () => [] }
    await stage.play(request, new Turn('own:concert'))
    ownItems.push((await stage.readKeptScene()).keptItems)
  }
  expect(ownItems).toEqual([[], ['b']])
})

// Each preset leaves its item behind. Before the third, the stage has hat, guitar and mug, and the
// guitar must still be known as a preset's although it came two shows earlier.
test('what presets have left never becomes the own of the user, however many follow', async () => {
  bridge.reset({ checkVtsRunning: running })
  const stage = new Stage()
  const request = { panel, stepsFrom: async () => [] }
  const stageItems = [itemOf('hat.png', ['hat'])]
  const kept: (readonly string[])[] = []
  for (const targetId of ['guitar.png', 'mug.png', 'gate.png']) {
    bridge.answers.cpGetItems = listOf(...stageItems)
    const steps = [normalizedStep({ type: 'item', moduleId: 'items', targetId })]
    // Reads the kept scene before the show's own steps, and hands it to the show so that the next
    // round can build on it.
    const prepare = async (show: Show) => {
      show.kept = await stage.readKeptScene()
      kept.push(show.kept.keptItems)
      return true
    }
    await stage.play({ ...request, script: { ...script, steps }, prepare }, new Turn(`own:${targetId}`))
    // Added only after the show, so a preset's item is first reported to the preset that follows.
    stageItems.push(itemOf(targetId, [targetId]))
  }
  expect(kept).toEqual([['hat'], ['hat'], ['hat']])
})

// `new hat` wasn't on the list when the show began, but it isn't from the preset either, so it is
// kept too. The guitar's `a` is not.
test('the items that the user wants to keep are known when a preset ends, also after a restart of the launcher', async () => {
  bridge.reset({
    checkVtsRunning: running,
    cpGetItems: listOf(itemOf('guitar.png', ['a']), itemOf('hat.png', ['hat', 'new hat'])),
    cpGetPPState: effects(0),
  })
  const prepare = async (show: Show) => {
    show.kept = { ...nothingKept, keptItems: ['hat'] }
    return true
  }
  const stepsFrom = async () => []
  const stage = new Stage()
  await stage.play({ panel, script, prepare, stepsFrom }, new Turn('own:concert'))
  // Both are called in the same moment, the restarted `Stage` first. It gets the ids, and the
  // second call an empty list.
  const ends = [new Stage().end('own:concert'), stage.end('own:concert')]
  expect(await Promise.all(ends)).toEqual([['hat', 'new hat'], []])
})

// `loaded` has the ids of the scenes loaded after the show, in order, with an empty one for
// removing all. The user's `karaoke` comes back only if `snow`, the preset's own scene, was the
// last one loaded and no reset followed.
test.each<readonly [what: string, loaded: readonly string[], change: (stage: Stage) => unknown, replaced: string]>([
  ['has replaced it', ['snow'], () => {}, 'karaoke'],
  ['has not come to its own scene', [], () => {}, ''],
  ['has replaced it, and the user has loaded another', ['snow', 'tea'], () => {}, ''],
  ['has replaced it, and the user has removed all', ['snow', ''], () => {}, ''],
  ['has replaced it, and the scene was reset', ['snow'], stage => stage.clear(async () => ({ success: true })), ''],
])("the user's own item scene is loaded again after a preset that %s", async (_what, loaded, change, replaced) => {
  bridge.reset({ checkVtsRunning: running, cpGetItems: { ...items('hat.png'), scenesOnStage: [scene] } })
  // Written before the show, so that `karaoke` is the scene that the preset finds.
  writeStored(loadedSceneKey, 'karaoke')
  const stage = new Stage()
  const prepare = async (show: Show) => {
    show.kept = await stage.readKeptScene()
    return true
  }
  await stage.play({ panel, script, prepare, stepsFrom: async () => [] }, new Turn('own:concert'))
  for (const id of loaded) writeStored(loadedSceneKey, id)
  await change(stage)
  // The first call returns a function, and calling that gives the id, or an empty string if there
  // is nothing to load again.
  expect(stage.readReplacedScene()()).toBe(replaced)
})
