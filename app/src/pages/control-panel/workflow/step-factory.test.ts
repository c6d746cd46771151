/*
 * Checks the steps made from resources, above all their lengths, reload delays and scene keys, and
 * the two special steps. Each table row merges a few members into a plain expression resource,
 * runs it through the real normalizer and compares only the members it names.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { WorkflowExecutionStrategy } from '../resource.ts'
import { CPResourceProtocol } from '../resource-protocol.ts'
import { workflowCreateSpecialStep, workflowCreateStepFromResource } from './step-factory.ts'

afterEach(() => void vi.unstubAllGlobals())

/** Creates the step for a resource whose tab returns this strategy. */
function stepFrom(resource: object, strategy: Partial<WorkflowExecutionStrategy> | null = null) {
  const known = CPResourceProtocol.normalize({ id: 'x', name: 'X', type: 'expression', moduleId: 'tab', ...resource })
  // The tab gives the same strategy for any resource, and null stands for a tab without one.
  const tab = { getWorkflowExecutionStrategy: () => strategy }
  if (!known) throw new Error('No resource')
  return workflowCreateStepFromResource(known, 'tab', { getTab: () => tab as never })
}

const disruptive = { requiresReload: true, preflightDelay: 5000 }

// A camera time of 0 is a real value and is raised to 100 ms, while a missing one becomes 900 ms.
// Wind of 0.2 s is raised to 500 ms. The background keeps its 1200 ms from the size table despite
// the delay of 5000 ms, which appears as `delay: 5` in seconds.
test.each([
  [{}, null, { durationMs: 300, delay: 0, laneId: 'tab', requireReload: false }],
  [{ type: 'camera', raw: { timeInSeconds: 2.5 } }, null, { durationMs: 2500, waitDuration: 2.5, fixedDuration: true }],
  [{ type: 'camera', raw: { timeInSeconds: 0 } }, null, { durationMs: 100 }],
  [{ type: 'camera', raw: {} }, null, { durationMs: 900 }],
  [{ type: 'physicsWind', durationSeconds: 0.2 }, null, { durationMs: 500 }],
  [{ type: 'background' }, disruptive, { durationMs: 1200, requireReload: true, preDelayMs: 5000, delay: 5 }],
  [{ type: 'co_light' }, { requiresReload: true }, { durationMs: 1200 }],
  [{ requireReload: true }, { requiresReload: false }, { requireReload: true, preDelayMs: 0 }],
  [{ type: 'itemScene', id: ' Tea ' }, null, { uiIcon: '⏱️', meta: { sceneKey: 'Tea' } }],
])('%j, run with %j, becomes %j', (resource, strategy, step) => {
  expect(stepFrom(resource, strategy)).toMatchObject(step)
})

test('steps that wait or pause belong to no tab', () => {
  expect(workflowCreateSpecialStep('wait')).toMatchObject({ moduleId: 'workflow', durationMs: 300, preDelayMs: 300 })
  expect(workflowCreateSpecialStep('manual')).toMatchObject({ durationMs: 800, triggerMode: 'manual', preDelayMs: 0 })
})
