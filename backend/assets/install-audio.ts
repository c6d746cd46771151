import { mkdir } from 'node:fs/promises'
import path from 'node:path'
import { backendStateFolder } from '../../platform/folders.ts'
import { type Imported, imported } from './install.ts'
import { placeAsset } from './placing.ts'
import type { StagedAsset } from './staging.ts'

/** Stores music where workflows play it from. The digest keeps files with the same name apart. */
export async function installAudio(staged: StagedAsset, digest: string): Promise<Imported> {
  const { name: stem, ext: extension } = path.parse(staged.name)
  const folder = path.join(backendStateFolder(), 'workflow_audio')
  await mkdir(folder, { recursive: true })
  const rules = { renameOnConflict: true, collisionKey: digest }
  return imported(await placeAsset(staged.path, { folder, stem, extension }, rules), staged.name, staged.name)
}
