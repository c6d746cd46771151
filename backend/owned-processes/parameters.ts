import { isSameName } from './paths.ts'

/** Parameters of the installer, each given as `-Name value`. */
const defaults = {
  Action: 'check',
  InstallDir: '',
  Kinds: 'launcher,backend,vfs',
  VtsRoot: '',
  MountLetter: 'X',
  LauncherName: '',
  CacheRoot: '',
  SafeUninstaller: '',
  UninstallerPath: '',
}

export type Parameters = Readonly<typeof defaults>

const names = Object.keys(defaults) as (keyof Parameters)[]

/** Parses the installer's parameters. Throws for an unknown name, since a misspelt one could end other programs. */
export function readParameters(items: readonly string[]): Parameters {
  const parameters = { ...defaults }
  for (let index = 0; index < items.length; index += 2) {
    const [item = '', value] = items.slice(index)
    const name = names.find(known => isSameName(`-${known}`, item))
    if (!name) throw new Error(`Unknown parameter: ${item}`)
    if (value === undefined) throw new Error(`${item} has no value`)
    parameters[name] = value
  }
  return parameters
}
