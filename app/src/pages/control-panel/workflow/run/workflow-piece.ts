import { domainsOf } from '../../../../stage/reload-need.ts'
import type { Show } from '../../../../stage/show.ts'
import type { StagePiece } from '../../../../stage/stage.ts'
import type { Panel } from '../../panel.ts'
import { ClipPlayback } from '../audio/clip-playback.ts'
import type { ClipSounds } from '../audio/clip-sounds.ts'
import { CPPlaybackCleanup, tellOfFailed } from '../cleanup/playback-cleanup.ts'
import type { WorkflowScript } from '../workflow-records.ts'
import { broughtUntil, passGates } from './gates.ts'
import { refreshSourceBackedItemSceneSteps } from './item-scene-steps.ts'
import { type Beginning, runnableSteps } from './runnable-steps.ts'
import { readTabsOf } from './unread-tabs.ts'

/** What becomes of the items that were on stage before; `none` leaves it to the user's settings. */
export type ExistingItemsDecision = 'keep' | 'clear' | 'none'

interface WorkflowOnStage extends Pick<StagePiece, 'onChange' | 'onStep' | 'savePlayhead'> {
  readonly panel: Panel
  readonly script: WorkflowScript
  readonly sounds: ClipSounds
  readonly existingItems?: ExistingItemsDecision
  /** Has the model take over what the steps need. False when it cannot. */
  readonly reload: (show: Show, script: WorkflowScript) => Promise<boolean>
}

/** A workflow as the stage plays it. */
export function workflowPiece({ sounds, existingItems = 'none', reload, ...given }: WorkflowOnStage): StagePiece {
  const { panel, script } = given
  const music = new ClipPlayback(sounds, script)
  music.prepare(script.playheadMs)
  /** With the user's own scenes as they are now. */
  let played = script
  let beginning: Beginning = { endsLighting: false, broughtUntilMs: 0 }
  return {
    ...given,
    music,
    async prepare(show) {
      // What its tab has not read yet would count as gone
      await readTabsOf(panel, script.steps)
      played = await refreshSourceBackedItemSceneSteps(script, panel)
      if (show.isOver || !(await passGates(show, played, reload))) return false
      const broughtUntilMs = broughtUntil(script)
      const endsLighting = broughtUntilMs === 0 && (await clearBefore(script, existingItems))
      beginning = { endsLighting, broughtUntilMs }
      return true
    },
    async stepsFrom(playheadMs) {
      // What the user has changed since the last round counts from now on
      if (script.updatedAt !== played.updatedAt) played = await refreshSourceBackedItemSceneSteps(script, panel)
      return runnableSteps(panel, played, playheadMs, beginning)
    },
  }
}

/**
 * Removes what is left of the last show, as the user wishes. True when its lighting is to go, too: that has to wait until
 * all else has begun, because VTube Studio may stop answering over it.
 */
async function clearBefore({ steps }: WorkflowScript, existingItems: ExistingItemsDecision): Promise<boolean> {
  const isAutomatic = CPPlaybackCleanup.shouldAutoRun()
  if (!isAutomatic && existingItems !== 'clear') return false
  const wishes = CPPlaybackCleanup.settings()
  const settings = isAutomatic ? { ...wishes, ...itemsFor[existingItems] } : { ...wishes, ...onlyItems }
  const result = await CPPlaybackCleanup.run({ settings, silent: true, colorOverlay: false, strictColorOverlay: false })
  if (!result.success) await tellOfFailed(result.failed)
  return isAutomatic && wishes.postfx && !domainsOf(steps).colorOverlay
}

const itemsFor = { keep: { items: false }, clear: { items: true }, none: {} } as const

const onlyItems = { enabled: true, expressions: false, items: true, postfx: false, camera: false }
