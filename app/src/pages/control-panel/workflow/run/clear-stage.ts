import { CPPlaybackCleanup, tellOfFailed } from '../cleanup/playback-cleanup.ts'
import type { PlaybackHost } from '../host.ts'
import { normalizedStep } from '../normalize.ts'
import type { WorkflowScript } from '../records.ts'
import { domainsOf } from './reload-need.ts'

/** Removes what is left of the last show, as the user wishes, and gives the script to play. */
export async function clearStage(host: PlaybackHost, script: WorkflowScript): Promise<WorkflowScript> {
  const isAutomatic = CPPlaybackCleanup.shouldAutoRun()
  const items = decisionOf(host)
  if (!isAutomatic && items !== 'clear') return script
  const wishes = CPPlaybackCleanup.settings()
  const settings = isAutomatic ? { ...wishes, ...itemsFor[items] } : { ...wishes, ...onlyItems }
  const result = await CPPlaybackCleanup.run({ settings, silent: true, colorOverlay: false, strictColorOverlay: false })
  if (!result.success) tellOfFailed(result.failed)
  const endsLighting = isAutomatic && wishes.postfx && !domainsOf(script.steps).colorOverlay
  return endsLighting ? appendAutomaticColorOverlayOff(script) : script
}

/** The user's answer for this one run. */
function decisionOf({ _livePresetExistingItemsDecision: decision }: PlaybackHost): keyof typeof itemsFor {
  const answer = String(decision ?? '')
    .trim()
    .toLowerCase()
  return answer === 'keep' || answer === 'clear' ? answer : 'none'
}

const itemsFor = { keep: { items: false }, clear: { items: true }, none: {} } as const

const onlyItems = { enabled: true, expressions: false, items: true, postfx: false, camera: false }

/**
 * Turns the screen's lighting off once all else of the show has begun: VTube Studio may stop answering meanwhile, and
 * runs such a step only when nothing else is under way.
 */
export function appendAutomaticColorOverlayOff(script: WorkflowScript): WorkflowScript {
  if (script.steps.some(isAutomaticOverlayOff)) return script
  const enabled = script.steps.filter(step => step.enabled !== false)
  const off = normalizedStep({
    id: '__runtime_cleanup_color_overlay',
    type: 'co_light',
    moduleId: 'postfx',
    targetId: 'builtin_off',
    targetName: '关闭屏幕光源着色',
    startMs: enabled.reduce((latest, { startMs }) => Math.max(latest, startMs), 0),
    meta: { runtimeCleanupColorOverlay: true },
  })
  return { ...script, steps: [...script.steps, { ...off, durationMs: 1 }] }
}

export function isAutomaticOverlayOff({ meta }: { readonly meta?: WorkflowScript['manifest'] }): boolean {
  return meta?.runtimeCleanupColorOverlay === true
}
