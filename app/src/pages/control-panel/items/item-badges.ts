/*
 * Turns an item's load settings into the small badges on its card. The settings are read anew on
 * each call, turned into a list of badge records and rendered in list order. Fixed badges come
 * from a shared set built through perLanguage, while the layer badge is made for each item because
 * it depends on the layer number.
 */
import { html, type TemplateResult } from 'lit-html'
import { icon } from '../../../components/icon.ts'
import { i18n } from '../../../services/i18n.ts'
import { layerAt, layerName } from './layers.ts'
import { getLayer, getLoadSettings, isKeptOffModel } from './load-settings.ts'
import { perLanguage } from './per-language.ts'

interface Badge {
  readonly className: string
  readonly icon: string
  readonly text: string
  readonly title: string
}

/** Returns badges for the item's load settings. `isLocked`: the loaded item is locked. */
export function itemBadges(fileName: string, isLocked: boolean): TemplateResult {
  return html`
    <span class="cp-card-signs">${badgesOf(fileName, isLocked).map(
      badge =>
        html`<span class="cp-card-sign ${badge.className}" title=${badge.title}>${icon(badge.icon)}${badge.text}</span>`,
    )}</span>
  `
}

/**
 * The order of this array is the order on the card. One of unique or multi is present for every
 * item, so the list is never empty; the other badges appear only when they apply.
 */
function badgesOf(fileName: string, isLocked: boolean): readonly Badge[] {
  const { uniqueInstance, useTransform, locked } = getLoadSettings(fileName)
  const { unique, multi, placed, unpinned, lock } = badges()
  // Compared with null rather than tested for truth, so a layer numbered 0 still gets its badge.
  const layer = getLayer(fileName)
  return [
    ...(layer === null ? [] : [layerBadge(layer)]),
    uniqueInstance ? unique : multi,
    ...(useTransform ? [placed] : []),
    ...(isKeptOffModel(fileName) ? [unpinned] : []),
    ...(locked || isLocked ? [lock] : []),
  ]
}

const badges = perLanguage(() => ({
  unique: badge('is-unique', 'repeat-1', 'cp.items.badgeUnique', 'cp.items.badgeUniqueTitle'),
  multi: badge('is-multi', 'copy-plus', 'cp.items.badgeMulti', 'cp.items.badgeMultiTitle'),
  placed: badge('is-placed', 'locate-fixed', 'cp.items.badgeTransform', 'cp.items.badgeTransformTitle'),
  unpinned: badge('is-unpinned', 'pin-off', 'cp.items.badgeUnpin', 'cp.items.badgeUnpinTitle'),
  lock: badge('is-locked', 'lock', 'cp.items.badgeLocked', 'cp.items.badgeLockedTitle'),
}))

/**
 * Position and text both derive from the order number: if layerAt gives 'front', the class is
 * 'layer-front' and the icon 'arrow-up-to-line'.
 */
function layerBadge(order: number): Badge {
  const icons = { front: 'arrow-up-to-line', middle: 'layers', back: 'arrow-down-to-line' } as const
  const layer = layerAt(order)
  return { className: `layer-${layer}`, icon: icons[layer], text: layerName(order), title: layerName(order) }
}

function badge(className: string, iconName: string, text: string, title: string): Badge {
  return { className, icon: iconName, text: i18n.t(text), title: i18n.t(title) }
}
