import { errorText } from '../../../../../../shared/results.ts'
import { showToast } from '../../../../utils/toast.ts'
import type { PlaybackHost } from '../host.ts'
import { WorkflowTimelineModel } from '../timeline-model.ts'
import { playShow } from './play-loop.ts'
import { prepare } from './preparation.ts'
import { domainOf } from './reload-need.ts'
import { WorkflowRun } from './workflow-run.ts'

/** There is one stage: the newest show has it, whoever plays it. */
let onStage: PlaybackHost | null = null

/** The road from the Run button to the end of the show. */
export const WorkflowRuntimeController = {
  /**
   * True: it played, to its end or until it was stopped. False: a gate refused it, or a step failed. Nothing: there was
   * nothing to play, or it was stopped before it began. Never rejects.
   */
  async runScript(host: PlaybackHost): Promise<boolean | undefined> {
    const script = host._currentScript()
    const isEmpty = script?.steps.length === 0 && WorkflowTimelineModel.getAudios(script).length === 0
    if (!script || isEmpty) return undefined
    if (onStage) WorkflowRuntimeController.stopRun(onStage)
    const run = new WorkflowRun(host, script)
    onStage = host
    try {
      const prepared = await prepare(run)
      if (prepared === 'cancelled') return undefined
      return prepared !== 'refused' && (await playShow(run, prepared))
    } catch (error) {
      console.error('[Workflow] run failed:', error)
      if (!run.isOver) showToast(`工作流运行失败: ${errorText(error)}`, 'error', 30_000)
      return false
    } finally {
      run.end()
    }
  },

  /** Starts the workflow, or stops what plays or is about to. */
  toggleRun(host: PlaybackHost): void {
    if (host._run) WorkflowRuntimeController.stopRun(host)
    else void host._runScript()
  },

  /** At once, with playhead, music and a running camera move. The next run goes on from there. */
  stopRun(host: PlaybackHost): void {
    const run = host._run
    if (!run) return
    const hasPlayed = host._workflowRunning
    if (hasPlayed) host.executor.stop()
    run.end()
    if (hasPlayed) run.savePlayhead()
  },

  /** In milliseconds. */
  currentTimelineClockMs(host: PlaybackHost): number {
    return host._run?.playheadMs ?? host._currentScript()?.playheadMs ?? 0
  },

  /** Whether a reload of the model may have to come before the step. */
  isModelConfigReloadStep: (step: Parameters<typeof domainOf>[0]) => domainOf(step) !== null,
}
