import { domainsOf } from '../../../../stage/reload-need.ts'
import type { Show } from '../../../../stage/show.ts'
import { type StagePlayRequest, stage } from '../../../../stage/stage.ts'
import type { Panel } from '../../panel.ts'
import { ClipPlayback } from '../audio/clip-playback.ts'
import type { ClipSounds } from '../audio/clip-sounds.ts'
import { CPPlaybackCleanup, showFailedCleanup } from '../cleanup/playback-cleanup.ts'
import type { WorkflowScript } from '../workflow-records.ts'
import { refreshSourceBackedItemSceneSteps } from './item-scene-steps.ts'
import { loadTabListsOf } from './load-tab-lists.ts'
import { inEffectUntil, passRunChecks } from './run-checks.ts'
import { type RunStart, runnableSteps } from './runnable-steps.ts'

/** What happens to the items that are in the scene before a run. `none`: what the user's settings say. */
export type ExistingItemsDecision = 'keep' | 'clear' | 'none'

interface WorkflowPlayOptions extends Pick<StagePlayRequest, 'onChange' | 'onStep' | 'savePlayhead'> {
  readonly panel: Panel
  readonly script: WorkflowScript
  readonly sounds: ClipSounds
  readonly existingItems?: ExistingItemsDecision
  /** Reloads the model for the steps that need it. False when that fails. */
  readonly reload: (show: Show, script: WorkflowScript) => Promise<boolean>
}

/** Returns what the stage needs to play a workflow. */
export function workflowPlayRequest({
  sounds,
  existingItems = 'none',
  reload,
  ...given
}: WorkflowPlayOptions): StagePlayRequest {
  const { panel, script } = given
  const music = new ClipPlayback(sounds, script)
  music.prepare(script.playheadMs)
  /** The workflow with the current versions of the user's item scenes. */
  let played = script
  let runStart: RunStart = { turnsOffLighting: false, inEffectUntilMs: 0 }
  return {
    ...given,
    music,
    async prepare(show) {
      // Steps would count as missing while their tab's list isn't loaded
      await loadTabListsOf(panel, script.steps)
      played = await refreshSourceBackedItemSceneSteps(script, panel)
      if (show.isOver || !(await passRunChecks(show, played, reload))) return false
      const inEffectUntilMs = inEffectUntil(script)
      // An item that was removed in VTube Studio since the stop has to be loaded again
      const mayLackItems = inEffectUntilMs > 0 && script.steps.some(({ moduleId }) => moduleId === 'items')
      if (mayLackItems) await panel.getTab('items')?.refreshWorkflowItemScenes()
      // Before the clean-up, after which the stage has forgotten the last preset
      if (existingItems === 'keep') show.kept = await stage.readKeptScene()
      const turnsOffLighting = inEffectUntilMs === 0 && (await clearBefore(script, existingItems))
      runStart = { turnsOffLighting, inEffectUntilMs }
      return true
    },
    async stepsFrom(playheadMs) {
      // A looping workflow plays the user's changes from the next round on
      if (script.updatedAt !== played.updatedAt) played = await refreshSourceBackedItemSceneSteps(script, panel)
      return runnableSteps(panel, played, playheadMs, runStart)
    },
  }
}

/**
 * Clears what the last run has left in the scene, as the user's settings say. True when its lighting must be turned off
 * too: that has to wait until all steps have started, because VTube Studio may stop answering meanwhile.
 */
async function clearBefore({ steps }: WorkflowScript, existingItems: ExistingItemsDecision): Promise<boolean> {
  const isAutomatic = CPPlaybackCleanup.shouldAutoRun()
  if (!isAutomatic && existingItems !== 'clear') return false
  const storedSettings = CPPlaybackCleanup.settings()
  const settings = { ...storedSettings, ...(isAutomatic ? itemSettings[existingItems] : onlyItemsCleared) }
  const result = await CPPlaybackCleanup.run({ settings, silent: true, colorOverlay: false, strictColorOverlay: false })
  if (!result.success) await showFailedCleanup(result.failed)
  return isAutomatic && storedSettings.postfx && !domainsOf(steps).colorOverlay
}

const itemSettings = { keep: { items: false }, clear: { items: true }, none: {} } as const

const onlyItemsCleared = { enabled: true, expressions: false, items: true, postfx: false, camera: false }
