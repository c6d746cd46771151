import { existsSync, readdirSync, rmSync } from 'node:fs'
import path from 'node:path'
import { installationAt } from '../vts/installation.ts'

/**
 * The previous launcher laid out its models as ordinary folders and marked each with this file; its settings lie in the
 * VTube Studio folder. VTube Studio would list those models beside ours.
 */
const markFile = 'kestrow_model.json'
const settingsFile = 'kestrow_settings.json'

/** Model folders that the previous launcher left. */
export function findOldModels(vtsFolder: string): string[] {
  const { models } = installationAt(vtsFolder)
  const names = existsSync(models) ? readdirSync(models) : []
  return names.filter(name => existsSync(path.join(models, name, markFile)))
}

export function removeOldModels(vtsFolder: string, names: readonly string[]): void {
  const { models } = installationAt(vtsFolder)
  for (const name of names) rmSync(path.join(models, name), { recursive: true, force: true })
  if (findOldModels(vtsFolder).length === 0) rmSync(path.join(vtsFolder, settingsFile), { force: true })
}
