import { statIfThere } from '../../../platform/file-lookup.ts'
import { isRecord } from '../../../shared/records.ts'
import { failureOf, reasonTextOf, type Text } from '../../failures.ts'
import type { Action } from '../action.ts'
import { type BackgroundFile, readBackgrounds } from '../background-files.ts'
import { currentModel } from '../current-model.ts'
import type { Installation } from '../installation.ts'
import { requireModelFile } from '../model-file.ts'
import { pendingWrites } from '../model-file-record.ts'
import { type HotkeyState, type ReloadStatus, reloadRequestOf, reloadStatusOf } from '../model-file-status.ts'
import { readOverlayPresets } from '../overlay-presets.ts'
import type { Session } from '../session.ts'

const getStatus: Action<ReloadStatus> = async ({ session, installation, payload }) =>
  reloadStatusOf(
    reloadRequestOf(isRecord(payload.opts) ? payload.opts : {}),
    await readHotkeyState(session, await installation()),
  )

export const reloadStatusActions = { get_model_config_reload_status: getStatus }

/**
 * Reads the wanted hotkeys, those in the current model's file, and those that VTube Studio has loaded. While the
 * backgrounds or the overlay presets can't be read, their hotkeys are left as they are.
 */
export async function readHotkeyState(session: Session, installation: Installation): Promise<HotkeyState> {
  const unreadable: Text[] = []
  const nullIfRefused = <Found>(read: Promise<Found>): Promise<Found | null> =>
    read.catch(error => {
      if (!failureOf(error)) throw error
      unreadable.push(reasonTextOf(error))
      return null
    })
  const [model, { availableHotkeys }, { uptime }, backgrounds, overlays] = await Promise.all([
    currentModel(session),
    session.request('HotkeysInCurrentModelRequest', {}),
    session.request('StatisticsRequest'),
    nullIfRefused(backgroundsIfThere(installation.backgrounds)),
    nullIfRefused(readOverlayPresets()),
  ])
  const file = await requireModelFile(installation.models, model)
  const now = Date.now()
  const startedAt = now - uptime
  return {
    modelID: model.modelID,
    file: file.content,
    running: availableHotkeys,
    waiting: await pendingWrites(model, file.content),
    backgrounds:
      backgrounds?.map(({ name, fileName, createdAt }) => ({
        name,
        fileName,
        // VTube Studio finds backgrounds only when it starts. A date in the future comes from a wrong clock
        isNew: createdAt > startedAt && createdAt <= now,
      })) ?? null,
    overlays,
    unreadable,
  }
}

/** Null when VTube Studio has no folder for backgrounds. */
async function backgroundsIfThere(folder: string): Promise<readonly BackgroundFile[] | null> {
  const files = await readBackgrounds(folder)
  return files.length > 0 || (await statIfThere(folder)) ? files : null
}
