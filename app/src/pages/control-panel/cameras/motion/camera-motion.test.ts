/*
 * Drives CameraMotion with a real CameraStore and a FakeStage on fake timers, and checks what
 * reaches the model and which messages appear. A test saves cameras, starts a request, advances
 * the clock with pass and then compares stage.moves, the model's position or the messages from
 * said. Requests are held or voided instead of awaited at once, because they wait on timers that
 * move on only with pass. Store, stage and motion are rebuilt for each test, so no position,
 * expression or running move carries over.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { blankState } from '../../../../services/cp-state.ts'
import { cpStateStore } from '../../../../services/cp-state-store.ts'
import { suppressMessages } from '../../../../utils/message-corner.ts'
import { vtsEngine } from '../../settings/vts-engine.ts'
import { BODY_TYPE_PRESETS } from '../body-types.ts'
import { CameraStore } from '../camera-store.ts'
import type { ModelPlacement } from '../placement.ts'
import { CameraMotion } from './camera-motion.ts'
import { FakeStage } from './fake-stage.ts'

/**
 * Loaded inside vi.hoisted so that the bridge exists before the imported modules are evaluated.
 */
const { bridge } = await vi.hoisted(() => import('../../../../services/fake-bridge.ts'))

vi.mock('../../../../utils/toast.ts')

let store: CameraStore
let stage: FakeStage
let motion: CameraMotion

beforeEach(() => {
  vi.useFakeTimers()
  Object.assign(cpStateStore.state, blankState())
  bridge.reset()
  store = new CameraStore()
  stage = new FakeStage()
  motion = new CameraMotion({ store, stage, onChange: () => {} })
  // sendFrames feeds this interval to frameRhythm, so a fixed value keeps the spacing and duration
  // of frames the same in each test.
  vtsEngine.setInterval(50)
})

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

/**
 * Takes the entries out of the journal, so each call returns only what was added since the
 * previous one.
 */
const said = () => bridge.journal.splice(0)

function saved(camera: Partial<ModelPlacement> & { timeInSeconds?: number; expressionIds?: string[]; name?: string }) {
  return store.createCamera({ name: 'camera', ...camera }).camera.id
}

/**
 * Members may be ids without a camera. A failed set-up throws here, before the test itself could
 * mislead.
 */
function folderOf(...members: readonly string[]): string {
  const result = store.createFolder('Opening')
  if (!result.success) throw new Error(result.reason)
  store.setMembers(result.folder.id, members)
  return result.folder.id
}

/**
 * The async variant also lets promise callbacks run between timers. Without that, a chain of
 * awaits such as look, move and wait would not get past its first step.
 */
const pass = (milliseconds: number) => vi.advanceTimersByTimeAsync(milliseconds)

describe('a camera', () => {
  // Two seconds still take the moveByVts path, so a single move is recorded. The saved size of -40
  // is sent as -35, because the target comes from placementFor and not straight from the camera.
  // The last check also proves that no timer is left behind.
  test('with up to 2 seconds is one move of VTube Studio, and fits the body type', async () => {
    store.setGlobalBodyType(BODY_TYPE_PRESETS.adult)
    const restoring = motion.restoreCamera(saved({ positionX: 1, size: -40, timeInSeconds: 2 }))
    await pass(1000)
    expect([motion.state, motion.camera?.isMoving]).toEqual(['running', true])
    await pass(3000)
    await restoring
    expect(stage.moves).toMatchObject([{ way: 'move', seconds: 2, to: { positionX: 1, positionY: 0.03, size: -35 } }])
    expect(said()).toEqual(['success cp.camRestored'])
    expect([motion.state, motion.camera, vi.getTimerCount()]).toEqual(['idle', null, 0])
  })

  test('with more than 2 seconds is sent frame by frame, on a straight line', async () => {
    // From 350 to 10 degrees the short way leads through 0. The check in the loop therefore
    // accepts values above 349 or below 11, and a turn backwards through 180 would fail.
    stage.put({ rotation: 350 })
    void motion.restoreCamera(saved({ positionX: 9, rotation: 10, timeInSeconds: 3 }))
    await pass(4000)
    // The first frame goes out one frame, about 33 ms, after the move began. The start is
    // calculated back from it, since the request spends some time looking at the model first.
    const start = (stage.moves[0]?.at ?? 0) - 33
    // The last entry is the closing follow with 0 seconds, which sets the exact target and doesn't
    // keep to the rhythm.
    const frames = stage.moves.slice(0, -1)
    expect(frames.length).toBeGreaterThan(85)
    for (const [index, { at, to, seconds }] of frames.entries()) {
      expect(seconds).toBeCloseTo(0.0528, 5)
      expect(at - (frames[index - 1]?.at ?? start)).toBeGreaterThanOrEqual(32)
      // The position must match the elapsed time: 1500 ms after the start, positionX is 1500 /
      // 3000 * 9 = 4.5.
      expect(to.positionX).toBeCloseTo(((at - start) / 3000) * 9, 1)
      expect(to.rotation > 349 || to.rotation < 11).toBe(true)
    }
    expect(stage.moves.at(-1)).toMatchObject({ to: { positionX: 9, rotation: 10 }, seconds: 0 })
    expect(said()).toEqual(['success cp.camRestored'])
  })

  test('goes on along its line after the machine was busy', async () => {
    void motion.restoreCamera(saved({ size: 30, timeInSeconds: 3 }))
    await pass(1000)
    const frames = stage.moves.length
    const now = performance.now.bind(performance)
    // Puts the clock 500 ms ahead without running any timers, as if the computer had been blocked
    // for that long.
    vi.spyOn(performance, 'now').mockImplementation(() => now() + 500)
    await pass(35)
    // About 15 frames fall into the gap. They are skipped, not sent late, and the next frame lands
    // where the line is by then: around 1530 of 3000 ms, so 30 * 0.51 = 15.3.
    expect(stage.moves.length - frames).toBeLessThanOrEqual(2)
    expect(stage.moves.at(-1)?.to.size).toBeCloseTo(15.3, 0)
    await pass(1600)
    expect(stage.moves.at(-1)).toMatchObject({ to: { size: 30 }, seconds: 0 })
  })

  test('without duration counts as reached only when VTube Studio has answered', async () => {
    stage.answerMs = 500
    stage.put({ size: 5 })
    const restoring = motion.restoreCamera(saved({ timeInSeconds: 0 }))
    // The look takes the first 500 ms, and only then is the move sent. The request resolves
    // without waiting for the answer, which arrives at 1000 ms and brings the message.
    await pass(501)
    await restoring
    expect(said()).toEqual([])
    await pass(500)
    expect(said()).toEqual(['success cp.camRestored'])
  })

  test('where the model stands already moves nothing and asks for no expressions', async () => {
    // A gap of 0.002 is within unseenDistance. Together with the empty list of expressions, this
    // makes moveModel return before it sends or asks anything.
    stage.put({ positionX: 0.002 })
    void motion.restoreCamera(saved({ timeInSeconds: 1 }))
    await pass(10)
    expect([stage.moves, stage.questions, said()]).toEqual([[], 0, ['success cp.camRestored']])
  })

  // With nothing on before, the camera's expression stays on after the move. With others on, only
  // what the camera added is removed: smile goes, while hat stays because it was on already. The
  // length of the third column decides how many expressions the camera gets.
  test.each([
    ['nothing', [], ['smile'], ['smile']],
    ['others', ['angry', 'hat'], ['smile', 'hat'], ['angry', 'hat']],
  ])('shows its expressions; with %s on before, afterwards %j', async (_case, before, during, after) => {
    for (const file of before) stage.expressions.add(file)
    void motion.restoreCamera(
      saved({ size: 9, timeInSeconds: 1, expressionIds: ['smile', 'hat'].slice(0, during.length) }),
    )
    await pass(500)
    expect([...stage.expressions].sort()).toEqual([...new Set([...before, ...during])].sort())
    await pass(2000)
    expect([...stage.expressions].sort()).toEqual(after)
  })

  test('keeps the expressions that others turn on or off meanwhile', async () => {
    for (const file of ['hat', 'tears']) stage.expressions.add(file)
    void motion.restoreCamera(saved({ size: 9, timeInSeconds: 1, expressionIds: ['smile'] }))
    await pass(500)
    // The toggle waits for the fake clock, so pass has to run alongside it. Awaiting the toggle
    // alone would never end.
    for (const file of ['angry', 'tears']) await Promise.all([stage.toggleExpression(file), pass(10)])
    // Only smile, which the camera added, is turned off. Restoring the whole earlier set would
    // drop angry and bring back tears.
    await pass(2000)
    expect([...stage.expressions].sort()).toEqual(['angry', 'hat'])
  })
})

describe('while a camera moves', () => {
  test('another camera starts from where the model is, and a second click on the same camera changes nothing', async () => {
    const slow = saved({ positionX: 10, timeInSeconds: 5 })
    const other = saved({ positionX: 2, timeInSeconds: 1 })
    void motion.restoreCamera(slow)
    await pass(2500)
    // The same target is already running, so #execute returns before it begins a new request, and
    // the move goes on undisturbed.
    void motion.restoreCamera(slow)
    await pass(10)
    const restoring = motion.restoreCamera(other)
    // Long enough for the stop and for the next move to begin. At 3 units per second that move
    // covers less than 0.2 in this time, so the model is still close to 5.
    await pass(60)
    const stopped = stage.now.positionX
    expect(stopped).toBeCloseTo(5, 0)
    expect(motion.state).toBe('running')
    await pass(3000)
    await restoring
    expect(stage.now.positionX).toBe(2)
    const ways = stage.moves.slice(-3).map(({ way, seconds, to }) => [way, seconds, Math.round(to.positionX)])
    // The stop pins the model with a follow of 0 seconds at its present position, and the new
    // camera sets off from there.
    expect(ways.slice(1)).toEqual([
      ['follow', 0, 5],
      ['move', 1, 2],
    ])
    expect(said()).toEqual(['success cp.camRestored'])
  })

  test('only the last of several clicked cameras is shown', async () => {
    const cameras = [1, 2, 3, 4].map(positionX => saved({ positionX, timeInSeconds: 1 }))
    for (const camera of cameras) {
      void motion.restoreCamera(camera)
      await pass(30)
    }
    await pass(3000)
    expect(stage.now.positionX).toBe(4)
    expect(said()).toEqual(['success cp.camRestored'])
  })

  test('a stop leaves the model half-way, also while the next camera waits', async () => {
    const [far, near] = [saved({ size: 10, timeInSeconds: 2 }), saved({ size: 1 })]
    const restoring = motion.restoreCamera(far)
    await pass(1000)
    // The second call finds nothing running any more but joins the stop in progress. Both get the
    // same result, and the first call's wish for a message counts.
    const stops = Promise.all([motion.stopCamera(), motion.stopCamera({ silent: true })])
    await pass(1000)
    await restoring
    expect(await stops).toEqual([
      { success: true, stopped: true },
      { success: true, stopped: true },
    ])
    expect(stage.now.size).toBeCloseTo(5, 0)
    expect([said(), stage.moves.length]).toEqual([['success cp.cameras.stopped'], 2])

    void motion.restoreCamera(far)
    await pass(100)
    void motion.restoreCamera(near)
    await pass(20)
    // The model is still near 5 when near is clicked. The stop 20 ms later must keep it from
    // travelling on to 1.
    void motion.stopCamera({ silent: true })
    await pass(2000)
    expect(stage.now.size).toBeGreaterThan(4)
    expect([motion.state, said()]).toEqual(['idle', []])
    // With nothing to stop, #freeze only looks at the model: it sends no move and shows no
    // message.
    const stopping = motion.stopCamera()
    await pass(10)
    expect([await stopping, said()]).toEqual([{ success: true, stopped: false }, []])
  })

  test.each([0, 1])('a stop before the first move, of %i s, leaves the model in place', async timeInSeconds => {
    // The first look takes 100 ms, so the stop at 50 ms comes before any move was sent. moveModel
    // then finds the signal aborted and leaves the model alone.
    stage.answerMs = 100
    void motion.restoreCamera(saved({ size: 10, timeInSeconds }))
    await pass(50)
    void motion.stopCamera()
    await pass(1000)
    expect([stage.now.size, said()]).toEqual([0, ['success cp.cameras.stopped']])
  })

  test('a reset of the view stops the camera first', async () => {
    void motion.restoreCamera(saved({ size: 10, timeInSeconds: 4 }))
    await pass(2000)
    void motion.resetCameraView()
    await pass(1000)
    expect(stage.moves.at(-1)).toMatchObject({ seconds: 0.3, to: { size: 0 } })
    expect([stage.now.size, said()]).toEqual([0, ['success cp.cameras.resetDone']])
  })
})

describe('a folder', () => {
  test('runs its cameras in turn and passes over those that are gone', async () => {
    // The missing member is skipped without counting as a failure, so the folder still reports
    // success.
    const folder = folderOf(saved({ size: 1 }), 'gone', saved({ size: 2 }))
    const running = motion.runFolder(folder)
    await pass(100)
    void motion.runFolder(folder)
    expect(motion.runningFolderId).toBe(folder)
    await pass(5000)
    await running
    expect(stage.moves.map(({ to }) => to.size)).toEqual([1, 2])
    expect(said()).toEqual(['success cp.cameras.folderDone'])
  })

  test('without cameras does not stop a moving camera', async () => {
    void motion.restoreCamera(saved({ size: 1 }))
    // The empty folder is turned away before #execute, which would have stopped the running
    // camera.
    void motion.runFolder(folderOf())
    await pass(2000)
    expect(said()).toEqual(['warning cp.folder.empty', 'success cp.camRestored'])
  })

  test('ends when the user clicks one of its cameras', async () => {
    const first = saved({ size: 1, timeInSeconds: 1 })
    void motion.runFolder(folderOf(first, saved({ size: 2 })))
    await pass(500)
    // The same camera is moving already, but as part of a folder. The source differs, so this
    // counts as a new request, and the second member is never reached.
    void motion.restoreCamera(first)
    await pass(5000)
    expect([stage.now.size, said()]).toEqual([1, ['success cp.camRestored']])
  })
})

test('a camera that was replaced before VTube Studio answered leaves no expression on', async () => {
  stage.expressions.add('blush')
  // Delays only the first question by 3 seconds. The next camera has begun by the time the answer
  // arrives, so angry must not be turned on: nobody would turn it off again.
  vi.spyOn(stage, 'activeExpressions').mockImplementationOnce(async () => {
    await new Promise(resolve => setTimeout(resolve, 3000))
    return ['blush']
  })
  void motion.restoreCamera(saved({ size: -30, timeInSeconds: 1, expressionIds: ['angry'] }))
  await pass(500)
  void motion.restoreCamera(saved({ size: 10, timeInSeconds: 1 }))
  await pass(10_000)
  expect([...stage.expressions]).toEqual(['blush'])
})

// The durations cover the three ways to move: at once, by VTube Studio and frame by frame. Each
// request fails although the model moves, so confirmed has to find out from the position that it
// arrived.
test.each([0, 1, 3])('a camera of %i s has arrived although the answer came too late', async timeInSeconds => {
  stage.isBusy = true
  void motion.restoreCamera(saved({ size: 1, timeInSeconds }))
  await pass(5000)
  expect(said()).toEqual(['success cp.camRestored'])
  void motion.resetCameraView()
  await pass(5000)
  expect(said()).toEqual(['success cp.cameras.resetDone'])
})

test('no camera counts as reached while VTube Studio is closed', async () => {
  const [camera, instant] = [saved({ size: 1, name: 'near' }), saved({ size: 2, timeInSeconds: 0 })]
  stage.isGone = true
  // No position has been seen yet, so there is no starting point and the request fails before a
  // move is sent.
  void motion.restoreCamera(camera)
  await pass(100)
  expect(said()).toEqual(['warning cp.camRestoreFailed'])
  const tellAgain = suppressMessages(() => true)
  void motion.restoreCamera(camera)
  await pass(100)
  tellAgain()
  expect(said()).toEqual([])
  stage.isGone = false
  // One successful run leaves a last known position at the camera, which the next requests can
  // fall back on.
  void motion.restoreCamera(camera)
  await pass(2000)
  said()
  stage.isGone = true

  // The last known position must not make the camera count as reached
  void motion.restoreCamera(camera)
  await pass(5000)
  void motion.restoreCamera(instant, { failureText: 'No preview' })
  await pass(5000)
  void motion.runFolder(folderOf(camera))
  await pass(5000)
  void motion.resetCameraView()
  await pass(5000)
  expect(said()).toEqual([
    'warning cp.camRestoreFailed',
    'warning No preview',
    'warning cp.cameras.memberFailed',
    'warning cp.cameras.resetFailed',
  ])

  // The position is unknown and the follow fails too, so the stop itself must report the failure.
  // The aborted camera stays silent.
  void motion.restoreCamera(camera)
  await pass(10)
  void motion.stopCamera()
  await pass(10)
  expect(said()).toEqual(['warning cp.cameras.stopFailed'])
})
