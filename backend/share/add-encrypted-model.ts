import { listsModelParts, refuseRemoteReferences } from '../archives/remote-references.ts'
import { type Imported, type InstallRules, installModelFile } from '../assets/install.ts'
import type { StagedAsset } from '../assets/staging.ts'
import { readModel } from '../models/encrypted-models.ts'
import { DamagedFile } from '../models/sealed-file.ts'
import type { Installation } from '../vts/installation.ts'

/** Installs an encrypted model from a bundle or package. Throws if the model names files on other computers. */
export async function addEncryptedModel(
  staged: StagedAsset,
  rules: InstallRules,
  installation: Installation,
): Promise<Imported> {
  refuseRemoteParts(staged.path)
  return installModelFile(staged, rules, installation)
}

function refuseRemoteParts(file: string): void {
  try {
    for (const { path, content } of readModel(file)) {
      if (listsModelParts(path)) refuseRemoteReferences(path, content.toString())
    }
  } catch (error) {
    // `installModelFile` refuses a damaged model itself, with a message for the user
    if (!(error instanceof DamagedFile)) throw error
  }
}
