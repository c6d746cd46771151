import { isSameName } from './paths.ts'

/** What the installer hands over, each as `-Name value`. */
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

/** Throws for anything unknown: a misspelt name must not change what is stopped. */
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
