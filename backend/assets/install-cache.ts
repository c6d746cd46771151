import { createHash } from 'node:crypto'
import path from 'node:path'
import * as v from 'valibot'
import { backendStateFolder } from '../../platform/folders.ts'
import { untilOnDisk } from '../../platform/on-disk.ts'
import { readEach } from '../../platform/read-each.ts'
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
  /** The asset's collision key, which is the same in all versions of its package. Versions up to 2.5 stored none. */
  asset: v.optional(v.string(), ''),
  /** Stamp of the file that was installed. */
  source: v.string(),
  places: v.array(
    v.object({
      path: v.string(),
      stamp: v.string(),
      /** False for a file with the same content that was there before: it can be the user's own. */
      isOwn: v.optional(v.boolean()),
    }),
  ),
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
 * result depends on. `unchanged` has the paths of all files that the launcher has installed for any version of the same
 * asset, and that nobody has changed since.
 */
export async function unlessInstalled(
  file: string,
  request: { readonly collision_key?: string; readonly [member: string]: unknown },
  install: (unchanged: readonly string[]) => Promise<readonly Imported[]>,
): Promise<readonly Imported[]> {
  const key = createHash('sha256')
    .update(JSON.stringify([file, request, version]))
    .digest('hex')
    .slice(0, 24)
  const source = await fileStamp(file)
  const cache = parsed(await readJsonFile(cacheFile()))
  const known = cache[key]
  const installed = known?.places ?? []
  const isInstalled = installed.length > 0 && (await unchangedPaths(installed)).length === installed.length
  if (known && source !== '' && known.source === source && isInstalled) return known.results
  const asset = request.collision_key ?? ''
  // A new version of a package can have another name for the asset's file
  const versions = Object.values(cache).filter(entry => entry === known || (asset !== '' && entry.asset === asset))
  const unchanged = await unchangedPaths(versions.flatMap(ownPlaces))
  const results = await install(unchanged)
  const places = await Promise.all(
    results.map(async ({ targetPath, wasThere = false }) => {
      await untilOnDisk(targetPath)
      const isOwn = !wasThere || unchanged.includes(targetPath)
      // Without a stamp, the asset is compared again at the next use
      return { path: targetPath, stamp: await fileStamp(targetPath).catch(() => ''), isOwn }
    }),
  )
  const entry = { asset, source, places, results: results.map(result => ({ ...result, wasThere: true as const })) }
  // If this fails, the next show only begins later
  await storeEntry(key, entry).catch(() => {})
  return results
}

/** Returns the places that only the launcher can have filled: only a package's asset gets a name after a conflict. */
function ownPlaces({ places, results }: InstallCache[string]): InstallCache[string]['places'] {
  return places.filter(({ isOwn = false }, index) => isOwn || results[index]?.collisionRenamed === true)
}

async function unchangedPaths(places: InstallCache[string]['places']): Promise<readonly string[]> {
  const { found } = await readEach(places, async ({ path: place, stamp }) => {
    return stamp !== '' && stamp === (await fileStamp(place)) ? place : null
  })
  return found.filter(place => place !== null)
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
