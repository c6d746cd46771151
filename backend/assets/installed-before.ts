import { createHash } from 'node:crypto'
import path from 'node:path'
import * as v from 'valibot'
import { backendStateFolder } from '../../platform/folders.ts'
import { untilOnDisk } from '../../platform/on-disk.ts'
import { changeSharedFile } from '../../platform/shared-file.ts'
import { readJsonFile } from '../json-file.ts'
import { fileStamp } from '../models/encrypted-models.ts'
import type { Imported } from './install.ts'

/**
 * Live presets install their assets each time they are used. What was installed before, and has changed on neither side
 * since, need not be copied and compared again: the show begins sooner.
 */

const yes = v.optional(v.literal(true))
const imported = v.object({
  fileName: v.string(),
  runtimeName: v.string(),
  targetPath: v.string(),
  installedResourceId: v.string(),
  collisionRenamed: yes,
  requestedName: v.optional(v.string()),
  wasThere: yes,
  isKept: yes,
})

const remembered = v.object({
  /** Of the file that it came from. */
  source: v.string(),
  places: v.array(v.object({ path: v.string(), stamp: v.string() })),
  results: v.array(imported),
})
const memory = v.record(v.string(), remembered)
type Memory = v.InferOutput<typeof memory>

/** Raise it when what an earlier version has installed is to be installed anew: a power cut may have left it blank. */
const version = 2

/** `request` is everything that the outcome depends on, apart from the file's content. */
export async function unlessInstalled(
  file: string,
  request: object,
  install: () => Promise<readonly Imported[]>,
): Promise<readonly Imported[]> {
  const key = createHash('sha256')
    .update(JSON.stringify([file, request, version]))
    .digest('hex')
    .slice(0, 24)
  const source = await fileStamp(file)
  const known = parsed(await readJsonFile(memoryFile()))[key]
  if (known && source !== '' && known.source === source && (await areUntouched(known.places))) return known.results
  const results = await install()
  const places = await Promise.all(
    results.map(async ({ targetPath }) => {
      await untilOnDisk(targetPath)
      return { path: targetPath, stamp: await fileStamp(targetPath) }
    }),
  )
  const entry = { source, places, results: results.map(result => ({ ...result, wasThere: true as const })) }
  // without it the next show only begins later
  await remember(key, entry).catch(() => {})
  return results
}

async function areUntouched(places: Memory[string]['places']): Promise<boolean> {
  const stamps = await Promise.all(places.map(place => fileStamp(place.path)))
  return places.length > 0 && places.every(({ stamp }, index) => stamp !== '' && stamp === stamps[index])
}

async function remember(key: string, entry: Memory[string]): Promise<void> {
  await changeSharedFile(memoryFile(), async () => {
    const { [key]: _, ...others } = parsed(await readJsonFile(memoryFile()))
    const newest = [...Object.entries(others), [key, entry] as const].slice(-2000)
    return { content: JSON.stringify(Object.fromEntries(newest)), result: null }
  })
}

function parsed(content: unknown): Memory {
  const { success, output } = v.safeParse(memory, content)
  return success ? output : {}
}

function memoryFile(): string {
  return path.join(backendStateFolder(), 'installed-assets.json')
}
