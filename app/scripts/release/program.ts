import { execFile } from 'node:child_process'
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { promisify } from 'node:util'
import { Data, NtExecutable, NtExecutableResource, Resource } from 'resedit'
import type { Edition } from '../build-page.ts'
import { bundleProgram } from './bundle.ts'

export interface Program {
  readonly file: string
  /** Path of the script, relative to the project's folder. */
  readonly entry: string
  readonly description: string
  readonly productName: string
  readonly version: string
  readonly edition: Edition
  /** Programs that Windows starts must not be of the kind `console`, or a console window flashes up. */
  readonly window: 'own' | 'console'
}

/** Builds a program file from Node for Windows, a script, an icon and a name. Call `enableEmbeddedScript` for `node` first. */
export async function makeProgram(program: Program, node: Uint8Array, icon: Uint8Array): Promise<void> {
  const script = await packScript(program)
  const executable = NtExecutable.from(node, { ignoreCert: true })
  const resources = NtExecutableResource.from(executable)
  setIcon(resources, icon)
  setVersion(resources, program)
  resources.entries.push({ type: 10, id: 'NODE_SEA_BLOB', lang: 0, codepage: 0, bin: new Uint8Array(script).buffer })
  resources.outputResource(executable)
  executable.newHeader.optionalHeader.subsystem = program.window === 'own' ? 2 : 3
  await mkdir(path.dirname(program.file), { recursive: true })
  await writeFile(program.file, Buffer.from(executable.generate()))
}

/** Sets the flag in Node's program file that makes it run an embedded script. Changes the given bytes. */
export function enableEmbeddedScript(node: Buffer): void {
  const flag = Buffer.from('NODE_SEA_FUSE_fce680ab2cc467b6e072b8b5df1996b2:0')
  const position = node.indexOf(flag)
  if (position < 0 || node.includes(flag, position + 1)) throw new Error('This Node cannot carry a script')
  node[position + flag.length - 1] = 0x31
}

/** Packs the script into the format that Node embeds. */
async function packScript({ entry, version, edition }: Program): Promise<Buffer> {
  const folder = await mkdtemp(path.join(os.tmpdir(), 'launcher-program-'))
  try {
    await bundleProgram(entry, path.join(folder, 'main.cjs'), edition)
    await writeFile(path.join(folder, 'package.json'), JSON.stringify({ version }))
    // These file names show up in the program's error reports
    const settings = {
      main: 'main.cjs',
      output: 'main.blob',
      assets: { 'package.json': 'package.json' },
      disableExperimentalSEAWarning: true,
      // Ignore the user's `NODE_OPTIONS`, which are meant for other programs
      execArgvExtension: 'none',
      // Antivirus programs decrypt https, and only Windows knows the authority that they sign with
      execArgv: ['--use-system-ca'],
    }
    await writeFile(path.join(folder, 'settings.json'), JSON.stringify(settings))
    await promisify(execFile)(process.execPath, ['--experimental-sea-config', 'settings.json'], { cwd: folder })
    return await readFile(path.join(folder, 'main.blob'))
  } finally {
    await rm(folder, { recursive: true })
  }
}

function setIcon(resources: NtExecutableResource, icon: Uint8Array): void {
  const [group] = Resource.IconGroupEntry.fromEntries(resources.entries)
  const images = Data.IconFile.from(icon).icons.map(item => item.data)
  Resource.IconGroupEntry.replaceIconsForResource(resources.entries, group?.id ?? 1, group?.lang ?? 1033, images)
}

function setVersion(resources: NtExecutableResource, { file, description, productName, version }: Program): void {
  const [information] = Resource.VersionInfo.fromEntries(resources.entries)
  if (!information) throw new Error('This Node has no version information')
  for (const language of information.getAllLanguagesForStringValues()) information.removeAllStringValues(language)
  information.setFileVersion(`${version}.0`)
  information.setProductVersion(`${version}.0`)
  information.setStringValues(
    { lang: 1033, codepage: 1200 },
    {
      ProductName: productName,
      FileDescription: description,
      FileVersion: version,
      ProductVersion: version,
      OriginalFilename: path.basename(file),
    },
  )
  information.outputToResourceEntries(resources.entries)
}
