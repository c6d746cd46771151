import { isSamePath } from '../../platform/files.ts'
import { isRecord, textOf } from '../../shared/records.ts'
import { changeStateFile, readStateFile, writeStateFile } from '../state-file.ts'

const stateFile = 'wanted-model.json'
const validFor = 2 * 60_000

/**
 * A load that failed because VTube Studio does not have the encrypted model leaves its name. The preparation that
 * follows then knows what the user is waiting for: only that model must be sound.
 */
export async function rememberWanted(vtsFolder: string, model: string): Promise<void> {
  await writeStateFile(stateFile, { vtsFolder, model, at: Date.now() })
}

/** The stem of the model file, or null. It counts once. */
export async function takeWanted(vtsFolder: string): Promise<string | null> {
  if ((await readWanted(vtsFolder)) === null) return null
  let wanted: string | null = null
  await changeStateFile(stateFile, stored => {
    wanted = wantedIn(stored, vtsFolder)
    return wanted === null ? stored : null
  })
  return wanted
}

export async function readWanted(vtsFolder: string): Promise<string | null> {
  return wantedIn(await readStateFile(stateFile), vtsFolder)
}

function wantedIn(stored: unknown, vtsFolder: string): string | null {
  if (!isRecord(stored) || !isSamePath(textOf(stored.vtsFolder), vtsFolder)) return null
  return Date.now() - Number(stored.at) < validFor ? textOf(stored.model) : null
}
