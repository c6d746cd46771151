import { isRecord, recordOf, textOf, trimmedText, type UnknownRecord } from '../../../../../../shared/records.ts'
import { i18n } from '../../../../services/i18n.ts'
import type { TextsByLanguage } from '../camera-record.ts'
import { framings } from './framings.ts'

/** An official framing, or the framing that a camera contains. */
export interface CameraGuideEntry extends UnknownRecord {
  /** For example `official:half_body`. Empty for a creator's own framing. */
  readonly key: string
  /** `key` without colons, for file names. */
  readonly safeKey: string
  readonly layout: string
  readonly nameI18n: TextsByLanguage
  readonly hintI18n: TextsByLanguage
}

const prefix = 'official:'

const registry: Readonly<Record<string, CameraGuideEntry>> = Object.fromEntries(
  Object.entries(framings).map(([name, framing]) => {
    const key = prefix + name
    return [key, { key, safeKey: safeKeyOf(key), ...framing }]
  }),
)

/** Words that many cameras contain and that say nothing about their framing. */
const genericWords = ['', 'live_preset', 'camera', 'cameras', 'official_camera', 'official_preset']

const keysByWord = new Map(
  Object.values(registry).flatMap(({ key, safeKey, nameI18n, aliases }) => {
    const words = [key, safeKey, ...Object.values(nameI18n), ...(aliases as readonly string[])].map(slugOf)
    return words.filter(word => !genericWords.includes(word)).map(word => [word, key] as const)
  }),
)

/** Finds the framing that a camera stands for. */
export const OfficialCameraGuides = {
  all: registry,

  /** Returns the key that a text means. A result with the prefix `official:` may still name no existing framing. */
  canonical(value: unknown): string {
    const text = trimmedText(value)
    const official = /^official[:_](.*)$/is.exec(text)
    if (official) return prefix + slugOf(official[1] ?? '')
    const slug = slugOf(text)
    return genericWords.includes(slug) ? '' : (keysByWord.get(slug) ?? slug)
  },

  /** Returns the text in the given language, or else in the first language that has one. */
  localized(texts: unknown, fallback = '', language: string = i18n.getLanguage()): string {
    if (!isRecord(texts)) return fallback
    const found = [language, 'zh-CN', 'en-US', 'ja-JP'].find(code => texts[code])
    return found === undefined ? fallback : textOf(texts[found])
  },

  /** Returns the framing of the first item that has one. A framing inside an item counts more than its names. */
  resolve(...items: readonly unknown[]): CameraGuideEntry | null {
    for (const item of items.filter(isRecord)) {
      const guide = [item.cameraGuide, item.guide].find(isRecord)
      if (guide) return completed(guide)
      const key = namesOf(item)
        .map(OfficialCameraGuides.canonical)
        .find(name => Object.hasOwn(registry, name))
      if (key) return registry[key] ?? null
    }
    return null
  },

  resolveForResource(resource: unknown): CameraGuideEntry | null {
    return isRecord(resource) ? OfficialCameraGuides.resolve(resource, resource.raw, resource.configData) : null
  },

  displayName(guide: Partial<CameraGuideEntry> | null | undefined, fallback = '', language?: string): string {
    return OfficialCameraGuides.localized(guide?.nameI18n, fallback, language)
  },

  hint(guide: Partial<CameraGuideEntry> | null | undefined, fallback = '', language?: string): string {
    return OfficialCameraGuides.localized(guide?.hintI18n, fallback, language)
  },
}

/** Adds what the creator left out, from the official framing with the same key. */
function completed(guide: UnknownRecord): CameraGuideEntry {
  const named = [guide.officialCameraKey, guide.id, guide.safeKey].find(name => name !== undefined && name !== null)
  const key = textOf(guide.key) || OfficialCameraGuides.canonical(named)
  const official = Object.hasOwn(registry, key) ? registry[key] : undefined
  return {
    ...official,
    ...guide,
    key: official?.key ?? key,
    safeKey: textOf(guide.safeKey) || (official?.safeKey ?? safeKeyOf(key)),
    layout: textOf(guide.layout) || (official?.layout ?? 'custom'),
    nameI18n: { ...official?.nameI18n, ...recordOf(guide.nameI18n) },
    hintI18n: { ...official?.hintI18n, ...recordOf(guide.hintI18n) },
  }
}

/** Returns the texts by which an item may name a framing, the most reliable first. */
function namesOf(item: UnknownRecord): readonly unknown[] {
  const [raw, configData] = [recordOf(item.raw), recordOf(item.configData)]
  const registered = recordOf(recordOf(item.assetRegistry).configData)
  const records = [item, item.meta, raw, raw.meta, configData, configData.meta, registered.meta]
  return [
    ...records.map(record => recordOf(record).officialCameraKey),
    item.id,
    item.name,
    item.title,
    raw.id,
    raw.name,
  ]
}

/** Replaces everything but Latin letters, digits and Chinese characters with underscores. */
function slugOf(text: string): string {
  const words = text
    .trim()
    .toLowerCase()
    .split(/[^a-z0-9_\u4e00-\u9fa5]+/)
  return words.join('_').replace(/^_+|_+$/g, '')
}

function safeKeyOf(key: string): string {
  return key.replaceAll(':', '_')
}
