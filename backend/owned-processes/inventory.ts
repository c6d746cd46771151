import { listProcesses, type RunningProcess } from '../../platform/processes.ts'
import { type Kind, keyOf, kindsIn, ownedPrograms } from './owned-programs.ts'
import type { Parameters } from './parameters.ts'
import { fullPath, namesOf } from './paths.ts'

export interface OwnedProcess extends RunningProcess {
  readonly kind: Kind
}

/** Finds the processes that the parameters select, each time anew. */
export async function inventoryOf(parameters: Parameters): Promise<() => Promise<OwnedProcess[]>> {
  const programs = ownedPrograms({
    kinds: kindsIn(parameters.Kinds),
    installFolders: await namesOf(fullPath(parameters.InstallDir)),
    vtsFolders: await namesOf(fullPath(parameters.VtsRoot)),
    launcherName: parameters.LauncherName,
  })
  return async () => {
    const running = await listProcesses()
    // an empty list would pass for "nothing runs"
    if (!running.some(({ pid }) => pid === process.pid)) throw new Error('The list of processes is incomplete')
    return running.flatMap(found => {
      const kind = programs.get(keyOf(found.program))
      return kind ? [{ ...found, kind }] : []
    })
  }
}

const runtimeCommands = [
  'launch',
  'launch-all',
  'stop',
  'runtime-watchdog',
  'runtime-autostart',
  'prepare-encrypted-runtime',
  'reset',
  'reset-model',
]

/** True when the process may hold up encrypted models. One that cannot be looked into may. */
export function ownsRuntime({ kind, commandLine }: Pick<OwnedProcess, 'kind' | 'commandLine'>): boolean {
  if (kind === 'vfs') return true
  const words = commandLine.join(' ').toLowerCase().split(/\s+/).filter(Boolean)
  return kind === 'backend' && (words.length === 0 || words.some(word => runtimeCommands.includes(word)))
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
