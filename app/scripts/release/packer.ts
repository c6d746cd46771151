import { copyFile, mkdir, rm, symlink } from 'node:fs/promises'
import path from 'node:path'
import { placesIn } from './workshop.ts'

/** Where Debian installs NSIS. */
const installed = '/usr/share/nsis'

/** The libraries that an installer of ours unpacks and loads while it runs. */
const plugins = ['System.dll', 'nsDialogs.dll']

/**
 * Lays out NSIS with plug-ins of our own to sign. It finds no others, so that none can get into an installer unsigned.
 */
export async function preparePacker(root: string): Promise<void> {
  const { packer, plugins: target } = placesIn(root)
  await rm(packer, { recursive: true, force: true })
  await mkdir(target, { recursive: true })
  for (const name of ['Contrib', 'Include', 'Stubs']) await symlink(path.join(installed, name), path.join(packer, name))
  for (const name of plugins) {
    await copyFile(path.join(installed, 'Plugins', 'amd64-unicode', name), path.join(target, name))
  }
}
