import path from 'node:path'
import { commandLineOf, findPrograms, type RunningProcess } from '../../platform/processes.ts'
import { needsOf } from '../../shared/backend-commands.ts'
import { type Kind, keyOf, kindsIn, ownedPrograms } from './owned-programs.ts'
import type { Parameters } from './parameters.ts'
import { fullPath, namesOf } from './paths.ts'

export interface OwnedProcess extends RunningProcess {
  readonly kind: Kind
  /** Empty for VTube Studio, whose memory the launcher doesn't read. */
  readonly commandLine: readonly string[]
}

/** Returns a function that lists the running processes selected by the parameters. */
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

/**
 * True when ending the process could take encrypted models away from VTube Studio. Also true when its command line
 * can't be read.
 */
export function ownsRuntime({ kind, commandLine }: Pick<OwnedProcess, 'kind' | 'commandLine'>): boolean {
  if (kind === 'vfs') return true
  const words = commandLine.join(' ').toLowerCase().split(/\s+/).filter(Boolean)
  return kind === 'backend' && (words.length === 0 || words.some(word => needsOf(word).holdsRuntime))
}

/** Describes a process for the installer's log. */
export function describeProcess(found: OwnedProcess) {
  return {
    ProcessId: found.pid,
    Kind: found.kind,
    Path: found.program,
    CreationDate: startTimeText(found.startedAt),
    CommandLine: found.commandLine.join(' '),
  }
}

/** Formats a time as `01/31/2027 18:05:00`. */
function startTimeText(time: number): string {
  const twoDigits = { month: '2-digit', day: '2-digit', hour: '2-digit', minute: '2-digit', second: '2-digit' } as const
  return new Date(time).toLocaleString('en-US', { ...twoDigits, year: 'numeric', hourCycle: 'h23' }).replace(',', '')
}
