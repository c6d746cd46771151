import { readEach } from '../../platform/read-each.ts'
import { recordOf, textOf } from '../../shared/records.ts'
import { isDiskError } from '../disk-errors.ts'
import { parseForeignJson } from '../json-file.ts'
import { findModelFiles, readModel, readProductIfKnown } from '../models/encrypted-models.ts'

/**
 * Returns the installed file of the same model, or null. Each buyer gets a different file, so the model's id is
 * compared. An installed file that can't be read counts as another model: a second copy loses nothing.
 */
export async function findInstalledModel(file: string, vtsFolder: string): Promise<string | null> {
  const name = readProductIfKnown(file)?.model_name
  const modelID = modelIdOf(file)
  if (modelID === '') return null
  const { found } = await readEach(await findModelFiles(vtsFolder), async other => ({
    other,
    isSame: readProductIfKnown(other)?.model_name === name && modelIdOf(other) === modelID,
  }))
  return found.find(({ isSame }) => isSame)?.other ?? null
}

/** Returns an empty id if the file is damaged. Throws if the disk can't be read. */
function modelIdOf(file: string): string {
  try {
    for (const { path, content } of readModel(file)) {
      if (/^[^/]+\.vtube\.json$/.test(path)) {
        return textOf(recordOf(parseForeignJson(content.toString())).ModelID)
      }
    }
  } catch (error) {
    if (isDiskError(error)) throw error
  }
  return ''
}
