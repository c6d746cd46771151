import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { userDataFolder } from '../../platform/folders.ts'
import { readRegistryText } from '../../platform/registry.ts'
import { isRecord, textOf } from '../../shared/records.ts'
import { driveLetter } from '../../shared/virtual-drive.ts'
import { parseForeignJson } from '../json-file.ts'
import type { OwnedProcess } from './inventory.ts'

/**
 * Finds the drive letter that the runtime uses. Asks the running drive first, since the settings may name another
 * letter already.
 */
export async function findMountLetter(listDrives: () => Promise<OwnedProcess[]>): Promise<string> {
  const sources = [async () => letterOfDrives(await listDrives()), letterInSettings, letterInRegistry]
  for (const source of sources) {
    const letter = await source().catch(() => null)
    if (letter) return letter
  }
  return 'X'
}

/** Returns the drive letter in a text such as "x:" or " X ", or null. */
export function letterIn(text: string): string | null {
  return driveLetter(text.trim().replace(/:+$/, ''))
}

export function letterOfDrives(drives: readonly Pick<OwnedProcess, 'commandLine'>[]): string | null {
  for (const { commandLine } of drives) {
    const match = /(?:--mount|-m)\s+["']?([a-z]):?(?=["'\s]|$)/i.exec(commandLine.join(' '))
    if (match?.[1]) return match[1].toUpperCase()
  }
  return null
}

async function letterInSettings(): Promise<string | null> {
  const file = path.join(userDataFolder(), 'shared-renderer-state.json')
  const state = parseForeignJson(await readFile(file, 'utf8'))
  const settings = isRecord(state) ? state.vessarine_config : null
  return isRecord(settings) ? letterIn(textOf(settings.virtualDrive)) : null
}

async function letterInRegistry(): Promise<string | null> {
  return letterIn(readRegistryText(String.raw`SOFTWARE\Tavrin\VTubeStudio`, 'VirtualDrive') ?? '')
}
