import { isSamePath } from '../../platform/files.ts'
import { isRecord, textOf } from '../../shared/records.ts'
import { changeStateFile, readStateFile, writeStateFile } from '../state-file.ts'

const stateFile = 'wanted-model.json'
const validForMs = 2 * 60_000

/**
 * Remembers the encrypted model that the user tried to load before it was available. The next preparation then fails
 * only if this model is damaged.
 */
export async function storeWantedModel(vtsFolder: string, model: string): Promise<void> {
  await writeStateFile(stateFile, { vtsFolder, model, at: Date.now() })
}

/** Returns and forgets the stem of the remembered model file, or null. */
export async function consumeWantedModel(vtsFolder: string): Promise<string | null> {
  if ((await readWantedModel(vtsFolder)) === null) return null
  let wanted: string | null = null
  await changeStateFile(stateFile, stored => {
    wanted = wantedModelIn(stored, vtsFolder)
    return wanted === null ? stored : null
  })
  return wanted
}

export async function readWantedModel(vtsFolder: string): Promise<string | null> {
  return wantedModelIn(await readStateFile(stateFile), vtsFolder)
}

function wantedModelIn(stored: unknown, vtsFolder: string): string | null {
  if (!isRecord(stored) || !isSamePath(textOf(stored.vtsFolder), vtsFolder)) return null
  return Date.now() - Number(stored.at) < validForMs ? textOf(stored.model) : null
}
