import { readdirSync, readFileSync } from 'node:fs'

/** Measures a process together with all its child processes. Works on Linux only. */

/**
 * Returns the memory of a process and its children in mebibytes. Memory that several processes share is split between
 * them.
 */
export function memoryOf(processId: number): number {
  const ownMemory = (id: number) => Number(/^Pss:\s*(\d+) kB/m.exec(textOf(id, 'smaps_rollup'))?.[1] ?? 0) / 1024
  return sumOf(processId, ownMemory)
}

/** Returns the CPU time that a process and its children have used, in milliseconds. */
export function cpuTimeOf(processId: number): number {
  return sumOf(processId, id => {
    const fields = textOf(id, 'stat').split(') ')[1]?.split(' ') ?? []
    // The kernel counts hundredths of a second
    return 10 * (Number(fields[11] ?? 0) + Number(fields[12] ?? 0))
  })
}

function sumOf(processId: number, amountOf: (id: number) => number): number {
  const ids = readdirSync('/proc').map(Number).filter(Boolean)
  const parents = new Map(ids.map(id => [id, Number(/^PPid:\s*(\d+)/m.exec(textOf(id, 'status'))?.[1] ?? 0)]))
  const belongs = (id: number): boolean => id === processId || (id > 1 && belongs(parents.get(id) ?? 0))
  return ids.filter(belongs).reduce((total, id) => total + amountOf(id), 0)
}

/** Reads a file of `/proc`. Empty when the process has ended meanwhile. */
function textOf(id: number, file: string): string {
  try {
    return readFileSync(`/proc/${id}/${file}`, 'utf8')
  } catch {
    return ''
  }
}
