import { copyFile, mkdir, rm, symlink } from 'node:fs/promises'
import path from 'node:path'
import { pathsIn } from './workshop.ts'

/** Folder of Debian's NSIS package. */
const installed = '/usr/share/nsis'

/** Plug-ins that the installer loads while it runs. */
const plugins = ['System.dll', 'nsDialogs.dll']

/**
 * Copies NSIS with only these plug-ins, which are signed for the release. No other plug-in can get into an installer
 * unsigned.
 */
export async function preparePacker(root: string): Promise<void> {
  const { packer, plugins: target } = pathsIn(root)
  await rm(packer, { recursive: true, force: true })
  await mkdir(target, { recursive: true })
  for (const name of ['Contrib', 'Include', 'Stubs']) await symlink(path.join(installed, name), path.join(packer, name))
  for (const name of plugins) {
    await copyFile(path.join(installed, 'Plugins', 'amd64-unicode', name), path.join(target, name))
  }
}
