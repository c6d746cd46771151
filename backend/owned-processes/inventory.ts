import path from 'node:path'
import { commandLineOf, findPrograms, type RunningProcess } from '../../platform/processes.ts'
import { needsOf } from '../../shared/backend-commands.ts'
import { type Kind, keyOf, kindsIn, ownedPrograms } from './owned-programs.ts'
import type { Parameters } from './parameters.ts'
import { fullPath, namesOf } from './paths.ts'

export interface OwnedProcess extends RunningProcess {
  readonly kind: Kind
  /** Not of VTube Studio: its memory is its own. */
  readonly commandLine: readonly string[]
}

/** Finds the processes that the parameters select, each time anew. */
export async function inventoryOf(parameters: Parameters): Promise<() => Promise<OwnedProcess[]>> {
  const programs = ownedPrograms({
    kinds: kindsIn(parameters.Kinds),
    installFolders: await namesOf(fullPath(parameters.InstallDir)),
    vtsFolders: await namesOf(fullPath(parameters.VtsRoot)),
    launcherName: parameters.LauncherName,
  })
  const names = new Set([...programs.keys()].map(program => path.basename(program)))
  return async () => {
    const running = await findPrograms(name => names.has(name.toLowerCase()))
    const owned = running.map(async found => {
      const kind = programs.get(keyOf(found.program))
      if (!kind) return []
      return [{ ...found, kind, commandLine: kind === 'vts' ? [] : await commandLineOf(found) }]
    })
    return (await Promise.all(owned)).flat()
  }
}

/** True when the process may hold up encrypted models. One that cannot be looked into may. */
export function ownsRuntime({ kind, commandLine }: Pick<OwnedProcess, 'kind' | 'commandLine'>): boolean {
  if (kind === 'vfs') return true
  const words = commandLine.join(' ').toLowerCase().split(/\s+/).filter(Boolean)
  return kind === 'backend' && (words.length === 0 || words.some(word => needsOf(word).holdsRuntime))
}

/** As the installer's log shows a process. */
export function describeProcess(found: OwnedProcess) {
  return {
    ProcessId: found.pid,
    Kind: found.kind,
    Path: found.program,
    CreationDate: startTimeText(found.startedAt),
    CommandLine: found.commandLine.join(' '),
  }
}

/** Month, day, year, then the time of day. */
function startTimeText(time: number): string {
  const twoDigits = { month: '2-digit', day: '2-digit', hour: '2-digit', minute: '2-digit', second: '2-digit' } as const
  return new Date(time).toLocaleString('en-US', { ...twoDigits, year: 'numeric', hourCycle: 'h23' }).replace(',', '')
}
