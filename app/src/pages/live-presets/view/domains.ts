import type { TemplateResult } from 'lit-html'
import { icon } from '../../../components/icon.ts'
import { i18n } from '../../../services/i18n.ts'

type Domain = readonly [label: string, icon: string, emoji: string]

const domains: Readonly<Record<string, Domain>> = {
  backgrounds: ['livePresets.domainBackgrounds', 'image', '🖼️'],
  cameras: ['livePresets.domainCameras', 'camera', '📷'],
  effects: ['livePresets.domainEffects', 'sparkles', '✨'],
  postfx: ['livePresets.domainPostfx', 'sparkles', '✨'],
  items: ['livePresets.domainItems', 'puzzle', '🧩'],
  expressions: ['livePresets.domainExpressions', 'smile', '🎭'],
  models: ['livePresets.domainModels', 'users-round', '📦'],
  audio: ['livePresets.domainAudio', 'music', '🎵'],
  colorOverlay: ['livePresets.domainAsset', 'lightbulb', '📦'],
}
const other: Domain = ['livePresets.domainAsset', 'package', '📦']

export function domainLabel(domain: string): string {
  return i18n.t(domainOf(domain)[0])
}

export function domainIcon(domain: string): TemplateResult {
  const [, name, emoji] = domainOf(domain)
  return icon(name, emoji)
}

function domainOf(domain: string): Domain {
  return (Object.hasOwn(domains, domain) && domains[domain]) || other
}
