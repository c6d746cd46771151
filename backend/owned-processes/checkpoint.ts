import { spawn } from 'node:child_process'
import { once } from 'node:events'
import path from 'node:path'
import { statIfThere } from '../../platform/file-lookup.ts'
import { withTimeLimit } from '../../shared/async/time-limit.ts'
import { isRecord, textOf, type UnknownRecord } from '../../shared/records.ts'
import { letterIn } from './mount-letter.ts'
import type { Parameters } from './parameters.ts'
import { fullPath } from './paths.ts'

/** Result of stopping the runtime before an installation. */
export type Checkpoint =
  | { readonly outcome: 'saved'; readonly report: object }
  /**
   * The newest changes are lost, and older ones were restored. `savedAt` is their date, or empty if that is uncertain.
   */
  | { readonly outcome: 'recovered'; readonly savedAt: string }

/**
 * Has the installed backend stop the runtime and save the user's changes. Throws when the backend doesn't confirm that.
 */
export async function checkpoint({ InstallDir, VtsRoot, MountLetter }: Parameters): Promise<Checkpoint> {
  const [installFolder, vtsFolder, letter] = [fullPath(InstallDir), fullPath(VtsRoot), letterIn(MountLetter)]
  if (!installFolder || !vtsFolder || !letter) {
    throw new Error('InstallDir, VtsRoot and MountLetter are required for a runtime checkpoint.')
  }
  const backend = path.join(installFolder, 'resources', 'backend', 'backend.exe')
  if (!(await statIfThere(backend))?.isFile()) throw new Error(`Installed backend does not exist: ${backend}`)
  return parseCheckpoint(await run(backend, ['stop', '--vts', vtsFolder, '--mount', letter, '--global_edition']))
}

/** Finds the result among the lines that the backend has printed, and checks that the changes were saved. */
export function parseCheckpoint(output: string): Checkpoint {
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
  // There were no earlier changes to lose: the next launch starts from the model files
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

/** Formats one time, or a range, in the user's time zone. */
function saveTimes(oldest: string, newest: string): string {
  const times = [oldest, newest].map(localTime).filter(time => time !== '')
  return [...new Set(times)].join(' - ')
}

function localTime(text: string): string {
  const date = new Date(text)
  // Swedish formats dates as year-month-day
  return Number.isNaN(date.getTime()) ? '' : date.toLocaleString('sv-SE').slice(0, 16)
}

/** Milliseconds to wait for the backend. After that it goes on running, since it may still be saving. */
const timeoutMs = 5 * 60_000

async function run(program: string, items: readonly string[]): Promise<string> {
  const child = spawn(program, items, { stdio: ['ignore', 'pipe', 'pipe'], windowsHide: true })
  const [printed, noted]: [Buffer[], Buffer[]] = [[], []]
  child.stdout.on('data', bytes => printed.push(bytes))
  child.stderr.on('data', bytes => noted.push(bytes))
  const [code] = await withTimeLimit(once(child, 'close'), {
    milliseconds: timeoutMs,
    error: () => new Error('Backend checkpoint takes too long.'),
  })
  if (code !== 0) throw new Error(`Backend checkpoint exited with code ${code}.`)
  return `${Buffer.concat(noted)}\n${Buffer.concat(printed)}`
}
