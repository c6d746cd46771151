import { CommandArguments } from './arguments.ts'

/** Keys that callers send bare. Others take the next item as their value, even a name that looks like a switch. */
const switches = [
  'clean_vtube_hotkeys',
  'confirm_cleanup',
  'disable_plain_textures',
  'global_edition',
  'hidden',
  'is_douyin',
  'keep_vts_open',
  'restart_vts',
  'skip_vts',
  'stand_in',
  'stop_runtime',
  'use_slow_mode',
  'use_steam',
] as const

/** Commands can ask for no others, so none is missing above. */
export type Switch = (typeof switches)[number]

/** What callers other than the launcher say: `--key value`, or a bare `--key` for true. */
export function argumentsIn(items: readonly string[]): CommandArguments {
  const values: Record<string, string | true> = {}
  for (let index = 0; index < items.length; index += 1) {
    const item = items[index] ?? ''
    // not named: it may be a password
    if (!item.startsWith('--')) throw new Error(`Unexpected argument in place ${index + 1}`)
    const key = item.slice(2)
    const isBare = isSwitch(key) ? !['true', 'false'].includes(items[index + 1] ?? '') : isKey(items, index + 1)
    values[key] = isBare ? true : (items[index + 1] ?? '')
    if (!isBare) index += 1
  }
  return new CommandArguments(values)
}

function isSwitch(key: string): boolean {
  return switches.some(known => known === key)
}

/** After a value comes a key: what looks like one and is followed by a value must be one, and the key before it bare. */
function isKey(items: readonly string[], index: number): boolean {
  const [item, next] = items.slice(index)
  return item === undefined || (item.startsWith('--') && next !== undefined && !next.startsWith('--'))
}
