import { rmSync } from 'node:fs'
import path from 'node:path'
import { existsIfReadable, namesInSync } from '../../platform/file-lookup.ts'
import { installationAt } from '../vts/installation.ts'

/**
 * The first version of the launcher unpacked models into ordinary folders, each with this file in it. VTube Studio
 * would list them beside those of this version.
 */
const markerFile = 'kestrow_model.json'
const settingsFile = 'kestrow_settings.json'

/** Returns the model folders that the first version has left. Ignores a folder that can't be read. */
export function findOldModels(vtsFolder: string): string[] {
  const { models } = installationAt(vtsFolder)
  return namesInSync(models).filter(name => existsIfReadable(path.join(models, name, markerFile)))
}

export function removeOldModels(vtsFolder: string, names: readonly string[]): void {
  const { models } = installationAt(vtsFolder)
  for (const name of names) rmSync(path.join(models, name), { recursive: true, force: true })
  if (findOldModels(vtsFolder).length === 0) rmSync(path.join(vtsFolder, settingsFile), { force: true })
}
