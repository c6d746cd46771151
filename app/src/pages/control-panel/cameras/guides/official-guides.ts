import { isRecord, recordOf, textOf, type UnknownRecord } from '../../../../../../shared/records.ts'
import { i18n } from '../../../../services/i18n.ts'
import type { TextsByLanguage } from '../camera-record.ts'
import { framings } from './framings.ts'

/** An official framing, or the one that a camera brings along. */
export interface CameraGuideEntry extends UnknownRecord {
  /** `official:half_body`; empty for a creator's own framing. */
  readonly key: string
  /** The same without colons, for file names and the like. */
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

/** Words that many cameras carry and that say nothing of their framing. */
const genericWords = ['', 'live_preset', 'camera', 'cameras', 'official_camera', 'official_preset']

const keysByWord = new Map(
  Object.values(registry).flatMap(({ key, safeKey, nameI18n, aliases }) => {
    const words = [key, safeKey, ...Object.values(nameI18n), ...(aliases as readonly string[])].map(slugOf)
    return words.filter(word => !genericWords.includes(word)).map(word => [word, key] as const)
  }),
)

/** Finds out which framing a camera stands for. */
export const OfficialCameraGuides = {
  all: registry,

  /** The key that a text means; one that begins like an official key may still name no guide. */
  canonical(value: unknown): string {
    const text = String(value ?? '').trim()
    const official = /^official[:_](.*)$/is.exec(text)
    if (official) return prefix + slugOf(official[1] ?? '')
    const slug = slugOf(text)
    return genericWords.includes(slug) ? '' : (keysByWord.get(slug) ?? slug)
  },

  /** The text in the language, else in the first one that has it. */
  localized(texts: unknown, fallback = '', language: string = i18n.getLanguage()): string {
    if (!isRecord(texts)) return fallback
    const found = [language, 'zh-CN', 'en-US', 'ja-JP'].find(code => texts[code])
    return found === undefined ? fallback : textOf(texts[found])
  },

  /** A framing that comes with a thing counts before all names and ids. */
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

/** What the creator left out comes from the official framing of the same key. */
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

/** By which an item may mean a framing, the surest first. */
function namesOf(item: UnknownRecord): readonly unknown[] {
  const [raw, configData] = [recordOf(item.raw), recordOf(item.configData)]
  const registered = recordOf(recordOf(item.assetRegistry).configData)
  const places = [item, item.meta, raw, raw.meta, configData, configData.meta, registered.meta]
  return [...places.map(place => recordOf(place).officialCameraKey), item.id, item.name, item.title, raw.id, raw.name]
}

/** Kana and signs only separate. */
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
