import { isRecord, textOf, type UnknownRecord } from '../../../../shared/records.ts'
import { features } from '../../config/features.ts'
import { i18n } from '../../services/i18n.ts'

const brand = /tavrin/i

/** Returns the publisher's name for a card. The global edition shows the same name for all official publishers. */
export function publisherDisplayName(preset: UnknownRecord, fallbackKey = 'livePresets.publisherOfficial'): string {
  const packaged = isRecord(preset.package) ? preset.package : {}
  const publishers = [preset.publisher, packaged.publisher].filter(isRecord)
  const name = textOf(publishers[0]?.name).trim()
  if (!features.isGlobal()) return name || i18n.t(fallbackKey)
  const types = [...publishers.map(({ type }) => type), preset.publisherType, packaged.publisherType]
  return types.includes('official') || brand.test(name) ? i18n.t(fallbackKey) : name
}
