import { isRecord, textOf } from '../../../app/shared/records.ts'
import type { Action, ActionContext, ActionResult } from '../action.ts'
import { failed } from '../errors.ts'
import { launcherHotkeyID } from '../hotkey-marks.ts'
import { compareSides, reloadRequestOf, wantedChange } from '../model-file-status.ts'
import { readOverlayPresets } from '../overlay-presets.ts'
import { fireHotkey } from './hotkeys.ts'
import { loadFailures, reloadInTime } from './models.ts'
import { readSides } from './reload-status.ts'

const status: Action = async ({ session }) => {
  const overlay = await session.request('SceneColorOverlayInfoRequest')
  const { active, itemsIncluded, isWindowCapture, baseBrightness, colorBoost, smoothing } = overlay
  const { colorAvgR, colorAvgG, colorAvgB } = overlay
  const settings = { active, itemsIncluded, isWindowCapture, baseBrightness, colorBoost, smoothing }
  return { success: true, overlay: { ...settings, colorAvgR, colorAvgG, colorAvgB } }
}

/**
 * Sets the preset's state, on or off. VTube Studio may be silent for 20 s after it; the hotkey is never fired again for
 * that, and the connection stays.
 */
const trigger: Action = async context => {
  const opts = isRecord(context.payload.opts) ? context.payload.opts : {}
  const presetId = textOf(opts.presetId)
  if (presetId === '') return failed({ zh: '需要指定预设', en: 'No overlay preset was given' })
  if (!(await readOverlayPresets()).some(({ id }) => id === presetId)) {
    return failed({ zh: `未找到预设: ${presetId}`, en: 'This overlay preset does not exist' })
  }
  if (opts.reloadIfNeeded !== false && (await isPending(context, presetId))) {
    const result = await reload(context)
    if (!result.success) return result
  }
  await fireHotkey(context.session, launcherHotkeyID('overlay', presetId))
  return { success: true }
}

const needsReload: Action = async context => {
  const { needsReload, pendingCount } = await overlayDomain(context)
  return { success: true, needsReload, pendingCount }
}

async function isPending(context: ActionContext, presetId: string): Promise<boolean> {
  return (await overlayDomain(context)).items.some(({ id, runtimeReady }) => id === presetId && !runtimeReady)
}

async function overlayDomain({ session, installation }: ActionContext) {
  const sides = await readSides(session, await installation())
  return compareSides(reloadRequestOf({}), sides).domains.colorOverlay
}

async function reload(context: ActionContext): Promise<ActionResult> {
  const sides = await readSides(context.session, await context.installation())
  const outcome = await reloadInTime(context, wantedChange(reloadRequestOf({}), sides))
  return outcome === 'loaded' ? { success: true } : failed(loadFailures[outcome])
}

export const overlayActions: Readonly<Record<string, Action>> = {
  co_status: status,
  co_trigger: trigger,
  co_needs_reload: needsReload,
  co_reload: reload,
}
