/*
 * Builds the row of signs on an item's card from the settings by which its file loads. The
 * settings choose the signs, in a fixed order, and the template renders what was chosen. Signs
 * with a fixed text come from a shared set, while the one for the layer is made for its order.
 */
import { html, type TemplateResult } from 'lit-html'
import { icon } from '../../../components/icon.ts'
import { i18n } from '../../../services/i18n.ts'
import { layerAt, layerName } from './layers.ts'
import { getLayer, getLoadSettings, isKeptOffModel } from './load-settings.ts'
import { perLanguage } from './per-language.ts'

interface Sign {
  readonly className: string
  readonly icon: string
  readonly text: string
  readonly title: string
}

/** Small pictures that say how the item comes on stage. `isLocked`: it stands there locked now. */
export function itemSigns(fileName: string, isLocked: boolean): TemplateResult {
  return html`
    <span class="cp-card-signs">${signsOf(fileName, isLocked).map(
      sign =>
        html`<span class="cp-card-sign ${sign.className}" title=${sign.title}>${icon(sign.icon)}${sign.text}</span>`,
    )}</span>
  `
}

function signsOf(fileName: string, isLocked: boolean): readonly Sign[] {
  const { uniqueInstance, useTransform, locked } = getLoadSettings(fileName)
  const { unique, multi, placed, unpinned, lock } = signs()
  const layer = getLayer(fileName)
  // The layer comes first and is left out where `getLayer` gives null, not where it gives 0.
  // Either `unique` or `multi` is always there, so the row is never empty.
  return [
    ...(layer === null ? [] : [layerSign(layer)]),
    uniqueInstance ? unique : multi,
    ...(useTransform ? [placed] : []),
    ...(isKeptOffModel(fileName) ? [unpinned] : []),
    ...(locked || isLocked ? [lock] : []),
  ]
}

const signs = perLanguage(() => ({
  unique: sign('is-unique', 'repeat-1', 'cp.items.badgeUnique', 'cp.items.badgeUniqueTitle'),
  multi: sign('is-multi', 'copy-plus', 'cp.items.badgeMulti', 'cp.items.badgeMultiTitle'),
  placed: sign('is-placed', 'locate-fixed', 'cp.items.badgeTransform', 'cp.items.badgeTransformTitle'),
  unpinned: sign('is-unpinned', 'pin-off', 'cp.items.badgeUnpin', 'cp.items.badgeUnpinTitle'),
  lock: sign('is-locked', 'lock', 'cp.items.badgeLocked', 'cp.items.badgeLockedTitle'),
}))

function layerSign(order: number): Sign {
  const pictures = { front: 'arrow-up-to-line', middle: 'layers', back: 'arrow-down-to-line' } as const
  const layer = layerAt(order)
  return { className: `layer-${layer}`, icon: pictures[layer], text: layerName(order), title: layerName(order) }
}

/**
 * `text` and `title` are keys for translation here. `layerSign` has finished text from `layerName`
 * and so builds its sign by itself.
 */
function sign(className: string, picture: string, text: string, title: string): Sign {
  return { className, icon: picture, text: i18n.t(text), title: i18n.t(title) }
}
