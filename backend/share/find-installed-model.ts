import { recordOf, textOf } from '../../shared/records.ts'
import { isDiskError } from '../disk-errors.ts'
import { parseForeignJson } from '../json-file.ts'
import { findModelFiles, readModel, readProductIfKnown } from '../models/encrypted-models.ts'

/**
 * Returns the installed file of the same model, or null. Each buyer gets a different file, so the model's id is
 * compared.
 */
export async function findInstalledModel(file: string, vtsFolder: string): Promise<string | null> {
  const name = readProductIfKnown(file)?.model_name
  const others = (await findModelFiles(vtsFolder)).filter(other => readProductIfKnown(other)?.model_name === name)
  const modelID = others.length > 0 && modelIdOf(file)
  return (modelID && others.find(other => modelIdOf(other) === modelID)) || null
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
