/*
 * Turns a preset's domain name into a translated label and an icon. Both exports go through the
 * same lookup, so they agree on which entry describes a domain.
 */
import type { TemplateResult } from 'lit-html'
import { icon } from '../../../components/icon.ts'
import { i18n } from '../../../services/i18n.ts'
import { type CardKind, cardKinds, kindOfDomain } from '../../control-panel/tab-definitions.ts'

type Domain = Pick<CardKind, 'domainKey' | 'icon'>

const domainsWithoutTab: Readonly<Record<string, Domain>> = {
  postfx: { domainKey: 'livePresets.domainPostfx', icon: cardKinds.postfx.icon },
  audio: { domainKey: 'livePresets.domainAudio', icon: ['music', '🎵'] },
  colorOverlay: { domainKey: 'livePresets.domainAsset', icon: ['lightbulb', '📦'] },
}
const unknownDomain: Domain = { domainKey: 'livePresets.domainAsset', icon: ['package', '📦'] }

export function domainLabel(domain: string): string {
  return i18n.t(domainOf(domain).domainKey)
}

export function domainIcon(domain: string): TemplateResult {
  return icon(...domainOf(domain).icon)
}

/**
 * The fixed entries win over the control panel's card kinds. The own-property check keeps a name
 * such as `toString` from returning an inherited function.
 */
function domainOf(domain: string): Domain {
  return (
    (Object.hasOwn(domainsWithoutTab, domain) && domainsWithoutTab[domain]) || kindOfDomain(domain) || unknownDomain
  )
}
