import { domainOf } from '../../../../stage/reload-need.ts'
import { type StagePiece, stage } from '../../../../stage/stage.ts'
import type { PlaybackHost } from '../host.ts'
import type { WorkflowScript } from '../records.ts'
import { WorkflowTimelineModel } from '../timeline-model.ts'

type Host = Pick<PlaybackHost, '_run' | '_currentScript' | '_runScript'> & {
  /** What the stage plays of it. */
  _pieceOf(script: WorkflowScript): StagePiece
}

/** The Run button of a host. */
export const WorkflowRuntimeController = {
  /**
   * True: it played, to its end or until it was stopped. False: a gate refused it, or a step failed. Nothing: there was
   * nothing to play, or it was stopped before it began. Never rejects.
   */
  async runScript(host: Host): Promise<boolean | undefined> {
    const script = host._currentScript()
    if (!script || script.steps.length + WorkflowTimelineModel.getAudios(script).length === 0) return undefined
    const end = await stage.play(host._pieceOf(script))
    return end === 'cancelled' ? undefined : end === 'completed' || end === 'stopped'
  },

  /** Starts the workflow, or stops what plays or is about to. */
  toggleRun(host: Host): void {
    if (host._run) stage.stop()
    else void host._runScript()
  },

  /** At once, with playhead, music and a running camera move. The next run goes on from there. */
  stopRun(host: Host): void {
    if (host._run) stage.stop()
  },

  /** In milliseconds. */
  currentTimelineClockMs(host: Host): number {
    return (host._run ?? host._currentScript())?.playheadMs ?? 0
  },

  /** Whether a reload of the model may have to come before the step. */
  isModelConfigReloadStep: (step: Parameters<typeof domainOf>[0]) => domainOf(step) !== null,
}
