/*
 * Checks which wind values prepareWorkflowForRuntime gives to the steps of a preset with its own
 * wind config.
 */
import { expect, test, vi } from 'vitest'

// vi.hoisted runs this before the imports below, so the fake bridge is loaded first.
vi.hoisted(() => import('../../../services/fake-bridge.ts'))

import { normalizedScript } from '../../control-panel/workflow/normalize.ts'
import { presetOf } from '../fake-presets.ts'
import { prepareWorkflowForRuntime } from './runtime-workflow.ts'

test('a preset uses its own wind settings, not the user’s', () => {
  const wind = { domain: 'physicsWind', id: 'physics_wind', data: { baseWind: -20, maxGroups: 4 } }
  const steps = ['physics_wind', 'wind_strong', 'unknown'].map(targetId => ({ type: 'physicsWind', targetId }))
  const workflow = normalizedScript({ steps })
  const fitting = { applyItemSceneCalibrations: (script: typeof workflow) => script }
  const placed = prepareWorkflowForRuntime(workflow, presetOf([], { resourceConfigs: [wind] }), new Map(), fitting)
  const winds = placed.steps.map(({ params }) => params.physicsWind)
  // 'wind_strong' gets 85 instead of the config's -20 but shares its maxGroups. The unknown target
  // gets no wind.
  expect(winds).toMatchObject([{ baseWind: -20, maxGroups: 4 }, { baseWind: 85, maxGroups: 4 }, undefined])
})
