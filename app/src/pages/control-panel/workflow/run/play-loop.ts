import type { WorkflowCatalog } from '../catalog.ts'
import type { WorkflowScript } from '../records.ts'
import { arrangement } from '../step-types.ts'
import { WorkflowTimelineModel } from '../timeline-model.ts'
import { lengthOr } from '../values.ts'
import { refreshSourceBackedItemSceneSteps } from './item-scene-steps.ts'
import { runnableScript } from './runnable-script.ts'
import type { PlayableScript } from './script-run.ts'
import { tellOfFailedStep } from './step-failure.ts'
import { haltCamera } from './tab-operations.ts'
import type { WorkflowRun } from './workflow-run.ts'

export type PassEnd = 'completed' | 'stopped' | 'failed'

/** Plays from the playhead to the end, and from the beginning again while the workflow loops. False after a failed step. */
export async function playShow(run: WorkflowRun, prepared: WorkflowScript): Promise<boolean> {
  let script = prepared
  const { catalog } = run.host
  const loops = () => run.script.meta.loopPlayback === true
  let from = lengthOr(run.script.playheadMs)
  run.beginPlaying()
  while (!run.isOver) {
    const pass = passFrom(catalog, script, from)
    // Stopped while the last step still worked, or left behind the end by hand: the show begins anew
    if (!pass && from > 0) {
      from = 0
      continue
    }
    if (!pass) return true
    const end = await playPass(run, pass, from)
    if (run.isOver) return true
    run.pause()
    if (end === 'failed') return false
    if (end === 'completed') run.movePlayhead(0)
    if (end === 'stopped' || !loops()) {
      run.savePlayhead()
      return true
    }
    haltCamera(catalog)
    script = await withChanges(run, script)
    from = 0
  }
  return true
}

/** What the user has changed since the last round counts from now on. */
async function withChanges({ script, host }: WorkflowRun, played: WorkflowScript): Promise<WorkflowScript> {
  if (script.updatedAt === played.updatedAt) return played
  return refreshSourceBackedItemSceneSteps(script, host.catalog.getTab('items'))
}

/** Null when nothing is left to play. A wait at the end lets the music finish. */
function passFrom(catalog: WorkflowCatalog, script: WorkflowScript, fromMs: number): PlayableScript | null {
  const { steps } = runnableScript(catalog, script, fromMs)
  const leftMs = Math.max(0, WorkflowTimelineModel.timelineEndMs(script) - fromMs)
  if (leftMs === 0) return steps.length > 0 ? { steps } : null
  const tail = { id: '__timeline_tail_wait', type: 'wait', moduleId: arrangement.id, startMs: leftMs, durationMs: 1 }
  return { steps: [...steps, { ...tail, waitDuration: 0, enabled: true, targetName: '时间轴结尾' }] }
}

async function playPass(run: WorkflowRun, pass: PlayableScript, fromMs: number): Promise<PassEnd> {
  let end: PassEnd = 'stopped'
  run.wasStopped = true
  await run.host.executor.run(pass, {
    onStart: () => run.play(fromMs),
    onStepStart: step => run.stepStarted(step),
    onStepFinish: step => run.stepFinished(step),
    onStepError: (step, result) => {
      run.wasStopped = false
      end = tellOfFailedStep(step, result)
    },
    onPause: kind => {
      if (kind === 'manual') run.pause()
    },
    onResume: () => run.resume(),
    onFinish: ({ completed }) => {
      if (!completed) return
      end = 'completed'
      run.wasStopped = false
    },
  })
  return end
}
