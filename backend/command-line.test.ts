/*
 * Checks how `argumentsIn` decides whether an item is a key, a value or a bare switch, and that
 * its errors keep values private.
 */
import { describe, expect, test } from 'vitest'
import { argumentsIn } from './command-line.ts'

describe('a command line', () => {
  test('values, bare switches and empty texts', () => {
    const args = argumentsIn(['--vts', 'D:\\VTube Studio', '--use_steam', '--item', '', '--skip_vts', 'false'])
    expect(args.vtsFolder).toBe('D:\\VTube Studio')
    expect(args.flag('use_steam')).toBe(true)
    expect(args.flag('skip_vts')).toBe(false)
    expect(args.has('item')).toBe(true)
    expect(args.text('item')).toBe('')
  })

  test('one bare switch after the other', () => {
    const args = argumentsIn(['--restart_vts', '--disable_plain_textures', '--keep_vts_open', '--hidden'])
    const names = ['restart_vts', 'disable_plain_textures', 'keep_vts_open', 'hidden'] as const
    expect(names.filter(name => args.flag(name))).toEqual(names)
  })

  test('a name that looks like a switch stays a name', () => {
    // `model` isn't a known switch, and the item after `--clean_vtube_hotkeys` begins with `--`
    // too, so that item is read as the model's name. `--global_edition` is then a switch of its
    // own.
    const args = argumentsIn(['--model', '--clean_vtube_hotkeys', '--global_edition', '--mount', 'x:'])
    expect(args.text('model')).toBe('--clean_vtube_hotkeys')
    expect(args.flag('clean_vtube_hotkeys')).toBe(false)
    expect(args.flag('global_edition')).toBe(true)
    expect(args.driveLetter).toBe('X')
  })

  test('unknown keys are ignored, with a value or bare', () => {
    // `--vts` has a value behind it, so it counts as a key and `--newer` stays bare. `--newest`
    // takes `x`.
    const args = argumentsIn(['--newer', '--vts', 'D:\\', '--newest', 'x', '--use_steam'])
    expect(args.vtsFolder).toBe('D:\\')
    expect(args.flag('use_steam')).toBe(true)
  })

  test.each([
    ['--mail', 'a@b.c', 'secret'],
    ['--opts_json', '{"password":"secret"'],
  ])('an unreadable call is refused without telling its values: %s', (...items) => {
    // The pattern matches only a message without the word `secret`.
    expect(() => argumentsIn(items).record).toThrow(/^(?!.*secret)/)
  })
})
