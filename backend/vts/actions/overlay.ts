import { isRecord, textOf } from '../../../shared/records.ts'
import type { Answer } from '../../../shared/results.ts'
import { isDiskError } from '../../disk-errors.ts'
import { failed } from '../../failures.ts'
import type { Action, ActionContext } from '../action.ts'
import { refusalText, VtsRefusal } from '../errors.ts'
import { launcherHotkeyID } from '../hotkey-marks.ts'
import { type HotkeyState, reloadRequestOf, reloadStatusOf, wantedChange } from '../model-file-status.ts'
import { readOverlayPresets } from '../overlay-presets.ts'
import { fireHotkey } from './hotkeys.ts'
import { loadFailures, reloadInTime } from './models.ts'
import { readHotkeyState } from './reload-status.ts'

export interface OverlayStatus {
  readonly overlay: {
    readonly active: boolean
    readonly itemsIncluded: boolean
    readonly isWindowCapture: boolean
    readonly baseBrightness: number
    readonly colorBoost: number
    readonly smoothing: number
    /** The average colour that currently lights the model, each part from 0 to 255. */
    readonly colorAvgR: number
    readonly colorAvgG: number
    readonly colorAvgB: number
  }
}

export interface OverlayReload {
  readonly needsReload: boolean
  readonly pendingCount: number
}

const status: Action<OverlayStatus> = async ({ session }) => {
  const overlay = await session.request('SceneColorOverlayInfoRequest')
  const { active, itemsIncluded, isWindowCapture, baseBrightness, colorBoost, smoothing } = overlay
  const { colorAvgR, colorAvgG, colorAvgB } = overlay
  const settings = { active, itemsIncluded, isWindowCapture, baseBrightness, colorBoost, smoothing }
  return { success: true, overlay: { ...settings, colorAvgR, colorAvgG, colorAvgB } }
}

/**
 * Applies an overlay preset by its hotkey. VTube Studio may not answer for 20 s afterwards; the hotkey is not triggered
 * again then.
 */
const trigger: Action = async context => {
  const opts = isRecord(context.payload.opts) ? context.payload.opts : {}
  const presetId = textOf(opts.presetId)
  if (presetId === '')
    return failed({
      zh: '需要指定预设',
      en: 'No overlay preset was given',
      ja: 'オーバーレイのプリセットが指定されていません',
    })
  if (!(await readOverlayPresets()).some(({ id }) => id === presetId)) {
    return failed({
      zh: `未找到预设: ${presetId}`,
      en: 'This overlay preset does not exist',
      ja: 'このオーバーレイのプリセットはありません',
    })
  }
  const sides = opts.reloadIfNeeded === false ? null : await sidesOf(context).catch(withoutDisk)
  if (sides && isPending(sides, presetId)) {
    const result = await reload(context, sides)
    if (!result.success) return result
  }
  return fire(context, presetId)
}

/**
 * Returns null for errors of the disk: the hotkey may work although a folder, such as Backgrounds, can't be read now.
 */
function withoutDisk(error: unknown): null {
  if (isDiskError(error)) return null
  throw error
}

/**
 * Triggers the preset's hotkey. Reports `invalid_hotkey` only for a clear refusal: after any other failure, callers
 * wait whether the overlay changes.
 */
async function fire({ session }: ActionContext, presetId: string): Promise<Answer> {
  try {
    await fireHotkey(session, launcherHotkeyID('overlay', presetId))
    return { success: true }
  } catch (error) {
    if (!(error instanceof VtsRefusal && refused.has(error.errorID))) throw error
    const { errorID } = error
    return failed(refusalText(errorID), { errorID, reason: 'invalid_hotkey' })
  }
}
/** VTube Studio's errors for: no model, no such hotkey, a missing file, an open window. */
const refused = new Set([201, 202, 204, 205])

const needsReload: Action<OverlayReload> = async context => {
  const { needsReload, pendingCount } = overlayDomain(await sidesOf(context))
  return { success: true, needsReload, pendingCount }
}

function isPending(sides: HotkeyState, presetId: string): boolean {
  return overlayDomain(sides).items.some(({ id, runtimeReady }) => id === presetId && !runtimeReady)
}

async function sidesOf({ session, installation }: ActionContext): Promise<HotkeyState> {
  // Throws while the presets can't be read: `readHotkeyState` would leave them out
  await readOverlayPresets()
  return readHotkeyState(session, await installation())
}

function overlayDomain(sides: HotkeyState) {
  return reloadStatusOf(reloadRequestOf({}), sides).domains.colorOverlay
}

async function reload(context: ActionContext, sides: HotkeyState): Promise<Answer> {
  const outcome = await reloadInTime(context, wantedChange(reloadRequestOf({}), sides))
  return outcome === 'loaded' ? { success: true } : failed(loadFailures[outcome])
}

const reloadAll: Action = async context => reload(context, await sidesOf(context))

export const overlayActions = {
  co_status: status,
  co_trigger: trigger,
  co_needs_reload: needsReload,
  co_reload: reloadAll,
}
