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
 * Lets a show begin sooner. Live presets install their assets each time they are used; an asset that has changed
 * neither in the package nor in VTube Studio's folder since the last time is skipped.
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

const cacheEntry = v.object({
  /** Stamp of the file that was installed. */
  source: v.string(),
  places: v.array(v.object({ path: v.string(), stamp: v.string() })),
  results: v.array(imported),
})
const cacheRecord = v.record(v.string(), cacheEntry)
type InstallCache = v.InferOutput<typeof cacheRecord>

/**
 * Raise this number to have everything installed again: after a power cut, files of an earlier version may be empty.
 */
const version = 2

/**
 * Calls `install` unless the file was installed before and nothing has changed since. `request` holds all else that the
 * result depends on. `unchanged` has the paths of the installed files that nobody has changed.
 */
export async function unlessInstalled(
  file: string,
  request: object,
  install: (unchanged: readonly string[]) => Promise<readonly Imported[]>,
): Promise<readonly Imported[]> {
  const key = createHash('sha256')
    .update(JSON.stringify([file, request, version]))
    .digest('hex')
    .slice(0, 24)
  const source = await fileStamp(file)
  const known = parsed(await readJsonFile(cacheFile()))[key]
  const installed = known?.places ?? []
  const unchanged = await unchangedPaths(installed)
  const isInstalled = unchanged.length > 0 && unchanged.length === installed.length
  if (known && source !== '' && known.source === source && isInstalled) return known.results
  const results = await install(unchanged)
  const places = await Promise.all(
    results.map(async ({ targetPath }) => {
      await untilOnDisk(targetPath)
      return { path: targetPath, stamp: await fileStamp(targetPath) }
    }),
  )
  const entry = { source, places, results: results.map(result => ({ ...result, wasThere: true as const })) }
  // If this fails, the next show only begins later
  await storeEntry(key, entry).catch(() => {})
  return results
}

async function unchangedPaths(places: InstallCache[string]['places']): Promise<readonly string[]> {
  const stamps = await Promise.all(places.map(place => fileStamp(place.path)))
  return places.filter(({ stamp }, index) => stamp !== '' && stamp === stamps[index]).map(place => place.path)
}

async function storeEntry(key: string, entry: InstallCache[string]): Promise<void> {
  await changeSharedFile(cacheFile(), async () => {
    const { [key]: _, ...others } = parsed(await readJsonFile(cacheFile()))
    const newest = [...Object.entries(others), [key, entry] as const].slice(-2000)
    return { content: JSON.stringify(Object.fromEntries(newest)), result: null }
  })
}

function parsed(content: unknown): InstallCache {
  const { success, output } = v.safeParse(cacheRecord, content)
  return success ? output : {}
}

function cacheFile(): string {
  return path.join(backendStateFolder(), 'installed-assets.json')
}
