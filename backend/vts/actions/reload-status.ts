import { isRecord } from '../../../shared/records.ts'
import type { Action } from '../action.ts'
import { readBackgrounds } from '../background-files.ts'
import { currentModel } from '../current-model.ts'
import type { Installation } from '../installation.ts'
import { requireModelFile } from '../model-file.ts'
import { waitingWrites } from '../model-file-record.ts'
import { compareSides, type ModelSides, reloadRequestOf } from '../model-file-status.ts'
import { readOverlayPresets } from '../overlay-presets.ts'
import type { Session } from '../session.ts'

export const reloadStatusActions: Readonly<Record<string, Action>> = {
  get_model_config_reload_status: async ({ session, installation, payload }) => ({
    ...compareSides(
      reloadRequestOf(isRecord(payload.opts) ? payload.opts : {}),
      await readSides(session, await installation()),
    ),
  }),
}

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
    waiting: await waitingWrites(model.modelID, Date.now() - model.timeSinceModelLoaded),
    // VTube Studio looks into the folder only when it starts.
    backgrounds: backgrounds.map(({ name, fileName, createdAt }) => ({ name, fileName, isNew: createdAt > startedAt })),
    overlays,
  }
}
