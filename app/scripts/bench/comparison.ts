/** A measurement, the floor that nothing can beat, and how far above the floor it may be. */
export interface Comparison {
  readonly what: string
  readonly unit: 'ms' | 'MiB'
  readonly measured: number
  readonly floor: number
  readonly aim: { readonly times: number } | { readonly more: number }
}

export const headline = columns(['', 'measured', 'floor', 'difference', 'aim', ''])

export function lineOf({ what, unit, measured, floor, aim }: Comparison): string {
  const amount = (value: number) => `${value.toFixed(value < 100 ? 1 : 0)} ${unit}`
  const [difference, limit, isMet] =
    'times' in aim
      ? [`${(measured / floor).toFixed(2)} ×`, `${aim.times} ×`, measured <= floor * aim.times]
      : [`+ ${amount(measured - floor)}`, `+ ${aim.more} ${unit}`, measured <= floor + aim.more]
  return columns([what, amount(measured), amount(floor), difference, limit, isMet ? 'met' : 'MISSED'])
}

function columns([what = '', ...rest]: readonly string[]): string {
  return what.padEnd(44) + rest.map(text => text.padStart(12)).join('')
}

export function median(values: readonly number[]): number {
  return quantile(values, 0.5)
}

export function quantile(values: readonly number[], share: number): number {
  const sorted = [...values].sort((one, other) => one - other)
  return sorted[Math.min(Math.floor(sorted.length * share), sorted.length - 1)] ?? Number.NaN
}

/**
 * Measures the launcher and the floor in turns, so that other load on the machine affects both. Ignores the first turn.
 */
export async function measureInTurns(
  turns: number,
  measure: () => Promise<number>,
  measureFloor: () => Promise<number>,
): Promise<{ readonly measured: number; readonly floor: number }> {
  const measured: number[] = []
  const floor: number[] = []
  for (let turn = 0; turn <= turns; turn += 1) {
    const pair = [await measure(), await measureFloor()] as const
    if (turn === 0) continue
    measured.push(pair[0])
    floor.push(pair[1])
  }
  return { measured: median(measured), floor: median(floor) }
}
