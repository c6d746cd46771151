import { isRecord } from '../../../shared/records.ts'
import type { Action } from '../action.ts'
import { readBackgrounds } from '../background-files.ts'
import { currentModel } from '../current-model.ts'
import type { Installation } from '../installation.ts'
import { requireModelFile } from '../model-file.ts'
import { waitingWrites } from '../model-file-record.ts'
import { compareSides, type ModelSides, type ReloadStatus, reloadRequestOf } from '../model-file-status.ts'
import { readOverlayPresets } from '../overlay-presets.ts'
import type { Session } from '../session.ts'

const getStatus: Action<ReloadStatus> = async ({ session, installation, payload }) =>
  compareSides(
    reloadRequestOf(isRecord(payload.opts) ? payload.opts : {}),
    await readSides(session, await installation()),
  )

export const reloadStatusActions = { get_model_config_reload_status: getStatus }

/** Reads what is wanted, what the file of the model on stage says, and what VTube Studio has taken from it. */
export async function readSides(session: Session, installation: Installation): Promise<ModelSides> {
  const [model, { availableHotkeys }, { uptime }, backgrounds, overlays] = await Promise.all([
    currentModel(session),
    session.request('HotkeysInCurrentModelRequest', {}),
    session.request('StatisticsRequest'),
    readBackgrounds(installation.backgrounds),
    readOverlayPresets(),
  ])
  const file = await requireModelFile(installation.models, model)
  const startedAt = Date.now() - uptime
  return {
    modelID: model.modelID,
    file: file.content,
    running: availableHotkeys,
    waiting: await waitingWrites(model, file.content),
    // VTube Studio looks into the folder only when it starts.
    backgrounds: backgrounds.map(({ name, fileName, createdAt }) => ({ name, fileName, isNew: createdAt > startedAt })),
    overlays,
  }
}
