import { CommandArguments } from './arguments.ts'

/**
 * Keys that callers send without a value. Every other key takes the next item as its value, even a name such as
 * `--hidden`.
 */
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

/** `CommandArguments.flag` takes only these names, so that none can be missing in the list. */
export type Switch = (typeof switches)[number]

/** Reads the command line of callers other than the launcher: `--key value`, or a bare `--key` for true. */
export function argumentsIn(items: readonly string[]): CommandArguments {
  const values: Record<string, string | true> = {}
  for (let index = 0; index < items.length; index += 1) {
    const item = items[index] ?? ''
    // Don't quote the item: it may be a password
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

/**
 * Tells whether an unknown key's next item is a key too, so that the unknown one has no value. An item that begins with
 * `--` and has a value behind it is a key.
 */
function isKey(items: readonly string[], index: number): boolean {
  const [item, next] = items.slice(index)
  return item === undefined || (item.startsWith('--') && next !== undefined && !next.startsWith('--'))
}
