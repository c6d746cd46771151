import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { stat } from 'node:fs/promises'
import path from 'node:path'
import { withTimeLimit } from '../../shared/async/time-limit.ts'
import { isRecord, textOf, type UnknownRecord } from '../../shared/records.ts'
import { letterIn } from './mount-letter.ts'
import type { Parameters } from './parameters.ts'
import { fullPath } from './paths.ts'

/** What the installer may count on after the runtime has been stopped. */
export type Checkpoint =
  | { readonly outcome: 'saved'; readonly report: object }
  /** The newest changes are lost; `savedAt` tells from when the older ones are, if that is certain. */
  | { readonly outcome: 'recovered'; readonly savedAt: string }

/** Lets the installed backend stop the runtime, as it does for the launcher. Throws when that cannot be confirmed. */
export async function checkpoint({ InstallDir, VtsRoot, MountLetter }: Parameters): Promise<Checkpoint> {
  const [installFolder, vtsFolder, letter] = [fullPath(InstallDir), fullPath(VtsRoot), letterIn(MountLetter)]
  if (!installFolder || !vtsFolder || !letter) {
    throw new Error('InstallDir, VtsRoot and MountLetter are required for a runtime checkpoint.')
  }
  const backend = path.join(installFolder, 'resources', 'backend', 'backend.exe')
  if (!(await stat(backend).catch(() => null))?.isFile())
    throw new Error(`Installed backend does not exist: ${backend}`)
  return judge(await run(backend, ['stop', '--vts', vtsFolder, '--mount', letter, '--global_edition']))
}

/** Decides by the last result among the printed lines; progress and notes stand between them. */
export function judge(output: string): Checkpoint {
  const result = output
    .split('\n')
    .map(line => parsed(line.trim()))
    .findLast(line => line !== null && line.success !== undefined && line.success !== null)
  if (result?.success !== true) throw new Error('Backend checkpoint did not report a successful cache commit.')
  const data = isRecord(result.data) ? result.data : result
  const isRecovered = data.runtimeRecovered === true || result.runtimeRecovered === true
  const fallback = [data, data.recoveryResult, result, result.recoveryResult]
    .map(holder => (isRecord(holder) ? holder.fallbackCache : null))
    .find(isRecord)
  const confirmed = (member: string) => (data[member] ?? result[member] ?? !isRecovered) === true
  const report = {
    success: true,
    runtimeRecovered: isRecovered,
    fallbackState: textOf(fallback?.state).trim().toLowerCase() || 'unknown',
    fallbackOldestSavedAt: textOf(fallback?.oldestSavedAt) || textOf(fallback?.savedAt),
    fallbackNewestSavedAt: textOf(fallback?.newestSavedAt) || textOf(fallback?.savedAt),
    cacheCommitted: confirmed('cacheCommitted'),
    vfsUnmounted: confirmed('vfsUnmounted'),
  }
  if (!isRecovered) {
    if (report.cacheCommitted && report.vfsUnmounted) return { outcome: 'saved', report }
    throw new Error('Backend checkpoint did not confirm both cache commit and VFS unmount.')
  }
  if (!report.vfsUnmounted) throw new Error('Backend recovery did not confirm VFS unmount.')
  // without an earlier state nothing is lost: the next launch starts from the model files
  if (report.fallbackState === 'absent') return { outcome: 'saved', report }
  const isCertain = report.fallbackState === 'verified'
  const savedAt = isCertain ? saveTimes(report.fallbackOldestSavedAt, report.fallbackNewestSavedAt) : ''
  return { outcome: 'recovered', savedAt }
}

function parsed(line: string): UnknownRecord | null {
  if (!line.startsWith('{') || !line.endsWith('}')) return null
  try {
    return JSON.parse(line)
  } catch {
    return null
  }
}

/** One time, or a range, as its user reads it. */
function saveTimes(oldest: string, newest: string): string {
  const times = [oldest, newest].map(localTime).filter(time => time !== '')
  return [...new Set(times)].join(' - ')
}

function localTime(text: string): string {
  const date = new Date(text)
  // this language writes year, month and day in this order
  return Number.isNaN(date.getTime()) ? '' : date.toLocaleString('sv-SE').slice(0, 16)
}

/** A backend that takes longer is left alone, since it may still be saving. */
const patience = 5 * 60_000

async function run(program: string, items: readonly string[]): Promise<string> {
  const child = spawn(program, items, { stdio: ['ignore', 'pipe', 'pipe'], windowsHide: true })
  const [printed, noted]: [Buffer[], Buffer[]] = [[], []]
  child.stdout.on('data', bytes => printed.push(bytes))
  child.stderr.on('data', bytes => noted.push(bytes))
  const [code] = await withTimeLimit(once(child, 'close'), {
    milliseconds: patience,
    error: () => new Error('Backend checkpoint takes too long.'),
  })
  if (code !== 0) throw new Error(`Backend checkpoint exited with code ${code}.`)
  return `${Buffer.concat(noted)}\n${Buffer.concat(printed)}`
}
