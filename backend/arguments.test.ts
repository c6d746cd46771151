/*
 * Expects named arguments to be read from a flat list of words, where a word's role depends on its
 * position as well as on its leading dashes.
 */
import { describe, expect, test } from 'vitest'
import { CommandArguments } from './arguments.ts'

describe('command arguments', () => {
  test('values, bare switches and empty texts', () => {
    const args = new CommandArguments(['--vts', 'D:\\VTube Studio', '--use_steam', '--item', '', '--skip_vts', 'false'])
    expect(args.vtsFolder).toBe('D:\\VTube Studio')
    expect(args.flag('use_steam')).toBe(true)
    expect(args.flag('skip_vts')).toBe(false)
    expect(args.has('item')).toBe(true)
    expect(args.text('item')).toBe('')
  })

  test('a name that looks like a switch stays a name', () => {
    // `--clean_vtube_hotkeys` follows `--model`, so it is expected as that argument's value and
    // must not also turn on the switch.
    const args = new CommandArguments(['--model', '--clean_vtube_hotkeys', '--global_edition', '--mount', 'x:'])
    expect(args.text('model')).toBe('--clean_vtube_hotkeys')
    expect(args.flag('clean_vtube_hotkeys')).toBe(false)
    expect(args.flag('global_edition')).toBe(true)
    expect(args.driveLetter).toBe('X')
  })
})
