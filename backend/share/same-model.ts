import { recordOf, textOf } from '../../shared/records.ts'
import { parseForeignJson } from '../json-file.ts'
import { findModelFiles, readModel, readProductIfKnown } from '../models/encrypted-models.ts'

/** Each buyer has a file of his own of the same model. Gives the one that is here, or null. */
export async function sameModelHere(file: string, vtsFolder: string): Promise<string | null> {
  const name = readProductIfKnown(file)?.model_name
  const others = (await findModelFiles(vtsFolder)).filter(other => readProductIfKnown(other)?.model_name === name)
  const modelID = others.length > 0 && modelIdOf(file)
  return (modelID && others.find(other => modelIdOf(other) === modelID)) || null
}

/** Empty in a damaged file. */
function modelIdOf(file: string): string {
  try {
    for (const { path, content } of readModel(file)) {
      if (/^[^/]+\.vtube\.json$/.test(path)) {
        return textOf(recordOf(parseForeignJson(content.toString())).ModelID)
      }
    }
  } catch {
    // as if it had none
  }
  return ''
}
