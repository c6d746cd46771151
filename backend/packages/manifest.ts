import path from 'node:path'
import * as v from 'valibot'
import { isPlainFileName } from '../../platform/files.ts'
import { flag, isTooLarge, listOf, optionalText, text } from '../../shared/outside-records.ts'
import { ActionFailure } from '../failures.ts'

/** Schema of a package's `manifest.json`. Unknown members are kept, since the page passes them on. */

const name = v.pipe(v.string(), v.trim(), v.minLength(1), v.maxLength(200))

const payload = v.looseObject({ path: text, originalName: text, encrypted: flag, sha256: text })

const asset = v.looseObject({
  assetId: name,
  domain: text,
  title: text,
  payload: v.fallback(payload, { path: '', originalName: '', encrypted: false, sha256: '' }),
  payloadPath: text,
  sha256: text,
})

/** Paths of images and videos. `assetId` names an asset whose image is the cover. */
const media = v.fallback(
  v.looseObject({
    image: optionalText,
    gif: optionalText,
    video: optionalText,
    path: optionalText,
    assetId: optionalText,
    emoji: optionalText,
  }),
  {},
)

const note = v.looseObject({ media })

const livePreset = v.looseObject({
  livePresetId: name,
  title: text,
  folderName: text,
  workflowPath: text,
  cover: media,
  preview: media,
  dependencies: listOf(v.string()),
  notes: listOf(note),
})

const manifest = v.looseObject({
  schema: v.literal('official_live_preset_package'),
  schemaVersion: v.literal(1),
  packageId: name,
  version: text,
  title: text,
  assets: listOf(asset),
  assetRegistry: listOf(asset),
  livePresets: listOf(livePreset),
})

export type PackageManifest = v.InferOutput<typeof manifest>
export type PackageAsset = v.InferOutput<typeof asset>
export type PackagedPreset = v.InferOutput<typeof livePreset>

export const packageManifest = manifest

/** Throws an `ActionFailure` if the content isn't the manifest of a package that this launcher can read. */
export function parseManifest(content: string | null): PackageManifest {
  const { success, output } = v.safeParse(v.pipe(v.string(), v.parseJson(), manifest), content ?? '')
  if (success && isTooLarge(output)) throw oversizedPackage()
  if (success) return output
  throw new ActionFailure({
    zh: '这不是可用的直播预设包，或其内容已损坏',
    en: 'This is no live-preset package that can be used, or it is damaged',
    ja: '使用できるライブプリセットパッケージではないか、破損しています',
  })
}

export function oversizedPackage(): ActionFailure {
  return new ActionFailure({
    zh: '直播预设包的内容多得不合常理，无法使用',
    en: 'The live-preset package holds more than anybody could use; it was not taken in',
    ja: 'ライブプリセットパッケージの内容が異常に多いため、使用できません',
  })
}

/** Returns the path of the asset's file in its package. Empty if the asset has no file. */
export function payloadPathOf(asset: PackageAsset): string {
  return asset.payload.path || asset.payloadPath
}

/**
 * Returns the full path of a file that a manifest names. Null if the path leads out of the package's `payload` folder.
 * Use no other way to get from a manifest's path to a file.
 */
export function insidePackage(folder: string, relative: string): string | null {
  const parts = relative.split(/[\\/]/)
  const isInPayload = parts.length > 1 && parts[0] === 'payload' && parts.every(isPlainFileName)
  return isInPayload ? path.join(folder, ...parts) : null
}
