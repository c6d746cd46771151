/*
 * Checks the rules that pick the runtime for a watchdog. `play` passes a short script of actions
 * and stops through the history functions and keeps each context as it was created; two tables
 * then ask the final history about those contexts. The last two tables judge single answers of the
 * backend.
 */
import { expect, test } from 'vitest'
import {
  type ActionContext,
  afterAction,
  afterStopBegan,
  afterStopEnded,
  isVtsRunning,
  NO_RUNTIME_YET,
  refusalReasonOf,
  type StopContext,
  targetAfterFailedStop,
  targetOf,
} from './runtime-watchdog-target.ts'

type Step = 'A' | 'B' | 'stop' | 'stop ends'

/** Records actions for two runtimes and stops of the first one, in this order. */
function play(steps: readonly Step[]) {
  let history = NO_RUNTIME_YET
  const actions: ActionContext[] = []
  const stops: StopContext[] = []
  for (const step of steps) {
    if (step === 'stop') {
      history = afterStopBegan(history)
      // The context takes the number after the increase: the first stop gets 1, and it stays the
      // newest until another stop raises the history to 2.
      stops.push({ ...identityOf('A'), stopGeneration: history.stopGeneration })
    } else if (step === 'stop ends') {
      history = afterStopEnded(history)
    } else {
      // `changed` has a type whose `latest` can't be null, which `history` doesn't promise.
      const changed = afterAction(history, identityOf(step))
      history = changed
      actions.push(changed.latest)
    }
  }
  return { history, actions, stops }
}

/**
 * Only `identityKey` tells the runtimes apart when they are compared; edition and letter are the
 * same for both.
 */
function identityOf(identityKey: string) {
  return { vtsRoot: identityKey, globalEdition: true, mountLetter: 'O', identityKey }
}

// The numbers are positions in `actions`, one entry for each action. In `A, B, A` the latest
// action is number 2, so both actions for `A` lead to it, while `B` gets null.
test.each<[string, Step[], (number | null)[]]>([
  ['an action gets the watchdog for its own runtime', ['A'], [0]],
  ['an older action for the same runtime follows the newest', ['A', 'A'], [1, 1]],
  ['a newer action for another runtime overtakes the older one', ['A', 'B'], [null, 1]],
  ['an action counts again when its runtime is used again', ['A', 'B', 'A'], [2, null, 2]],
  ['no action gets a watchdog during a stop', ['A', 'stop', 'A'], [null, null]],
  ['a stop voids all earlier actions', ['A', 'stop', 'A', 'stop ends'], [null, 1]],
  ['an action gets no watchdog until all stops have ended', ['stop', 'stop', 'A', 'stop ends'], [null]],
])('%s', (_, steps, expected) => {
  const { history, actions } = play(steps)
  const targets = actions.map(action => targetOf(history, action))
  // Two actions for the same runtime still differ in `seq`, so comparing contents shows which one
  // was returned.
  expect(targets).toEqual(expected.map(index => (index === null ? null : actions[index])))
})

// One entry is expected for each stop. In the last row the stops have the numbers 1 and 2 and the
// history stands at 2, so only the second brings back `A`.
test.each<[string, Step[], (string | undefined)[]]>([
  ['its own runtime', ['B', 'stop', 'stop ends'], ['A']],
  ['the runtime of an action that came meanwhile', ['stop', 'B', 'stop ends'], ['B']],
  ['nothing while another stop runs', ['stop', 'stop', 'stop ends'], [undefined, undefined]],
  ['nothing after a newer stop', ['stop', 'stop ends', 'stop', 'stop ends'], [undefined, 'A']],
])('a failed stop brings back the watchdog of %s', (_, steps, expected) => {
  const { history, stops } = play(steps)
  expect(stops.map(stop => targetAfterFailedStop(history, stop)?.identityKey)).toEqual(expected)
})

// Linked model folders, in the third row, don't count as proof, and a process without an active
// runtime doesn't either.
test.each([
  [{ success: true, active: true, owned_vfs_process: true }, null],
  [{ success: true, active: true, slow_runtime_present: true }, null],
  [{ success: true, active: true, launcher_projection_present: true }, 'no_launcher_runtime_side_effect'],
  [{ success: true, active: false, owned_vfs_process: true }, 'no_launcher_runtime_side_effect'],
  [{ success: false, active: true, owned_vfs_process: true }, 'runtime_status_unavailable'],
])('the runtime status %j refuses a watchdog because of %s', (status, fault) =>
  expect(refusalReasonOf(status)).toBe(fault),
)

// Only the boolean true counts, so the text `'true'` is refused.
test.each([
  [{ success: true, vts_running: true }, true],
  [{ success: true, vts_running: 'true' }, false],
  [{ success: false, vts_running: true }, false],
])('the answer %j says that VTube Studio runs: %s', (answer, isRunning) => expect(isVtsRunning(answer)).toBe(isRunning))
