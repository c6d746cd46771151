import { mkdir } from 'node:fs/promises'
import path from 'node:path'
import { backendStateFolder } from '../../platform/folders.ts'
import { type Imported, imported } from './install.ts'
import { place } from './placing.ts'
import type { StagedAsset } from './staging.ts'

/** Workflows play their music from here. The digest keeps pieces apart that have one name. */
export async function installAudio(staged: StagedAsset, digest: string): Promise<Imported> {
  const { name: stem, ext: ending } = path.parse(staged.name)
  const folder = path.join(backendStateFolder(), 'workflow_audio')
  await mkdir(folder, { recursive: true })
  const rules = { renameOnConflict: true, collisionKey: digest }
  return imported(await place(staged.path, { folder, stem, ending }, rules), staged.name, staged.name)
}
