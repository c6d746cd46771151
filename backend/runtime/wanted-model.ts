import { isSamePath } from '../../platform/files.ts'
import { isRecord, textOf } from '../../shared/records.ts'
import { readStateFile, writeStateFile } from '../state-file.ts'

const stateFile = 'wanted-model.json'
const validFor = 2 * 60_000

/**
 * A load that failed because VTube Studio does not have the encrypted model leaves its name. The preparation that
 * follows then knows what the user is waiting for: only that justifies a restart of VTube Studio in front of viewers.
 */
export async function rememberWanted(vtsFolder: string, model: string): Promise<void> {
  await writeStateFile(stateFile, { vtsFolder, model, at: Date.now() })
}

/** The stem of the model file, or null. It counts once. */
export async function takeWanted(vtsFolder: string): Promise<string | null> {
  const wanted = await readWanted(vtsFolder)
  if (wanted !== null) await writeStateFile(stateFile, {})
  return wanted
}

export async function readWanted(vtsFolder: string): Promise<string | null> {
  const wanted = await readStateFile(stateFile)
  if (!isRecord(wanted) || !isSamePath(textOf(wanted.vtsFolder), vtsFolder)) return null
  return Date.now() - Number(wanted.at) < validFor ? textOf(wanted.model) : null
}
