import { readdirSync, readFileSync } from 'node:fs'

/** What a process and all below it need. Only Linux tells. */

/** In mebibytes; a page that several processes share counts in parts. */
export function memoryOf(processId: number): number {
  const ownMemory = (id: number) => Number(/^Pss:\s*(\d+) kB/m.exec(textOf(id, 'smaps_rollup'))?.[1] ?? 0) / 1024
  return sumOf(processId, ownMemory)
}

/** Milliseconds for which they have kept a core busy up to now. */
export function workOf(processId: number): number {
  return sumOf(processId, id => {
    const fields = textOf(id, 'stat').split(') ')[1]?.split(' ') ?? []
    // the kernel counts in hundredths of a second
    return 10 * (Number(fields[11] ?? 0) + Number(fields[12] ?? 0))
  })
}

function sumOf(processId: number, amountOf: (id: number) => number): number {
  const ids = readdirSync('/proc').map(Number).filter(Boolean)
  const parents = new Map(ids.map(id => [id, Number(/^PPid:\s*(\d+)/m.exec(textOf(id, 'status'))?.[1] ?? 0)]))
  const belongs = (id: number): boolean => id === processId || (id > 1 && belongs(parents.get(id) ?? 0))
  return ids.filter(belongs).reduce((total, id) => total + amountOf(id), 0)
}

/** Empty for a process that has ended meanwhile. */
function textOf(id: number, file: string): string {
  try {
    return readFileSync(`/proc/${id}/${file}`, 'utf8')
  } catch {
    return ''
  }
}
