import { i18n } from '../../../services/i18n.ts'
import { listedPresets } from '../../live-presets/preset-catalog.ts'
import { bindingKeyOf, presetKeysWithShortcut, titleOf } from '../../live-presets/shortcuts/preset-bindings.ts'
import { nameOfHotkey } from '../expressions/expression-cards.ts'
import type { Panel } from '../panel.ts'
import { tabDefinitions } from '../tab-definitions.ts'
import { type Binding, bindingsOf } from './bindings.ts'
import { nameOfBinding } from './bound-cards.ts'
import { type Combination, combinationOf, matchesEvent } from './shortcut-support.ts'

/**
 * Names everything else that reacts to the shortcut of a card or live preset. That includes the model's expressions:
 * VTube Studio hears their keys while the launcher has the focus, too.
 */
export function namesOfKeyUsers(shortcut: Combination, panel: Panel, self: Binding): readonly string[] {
  const hotkeys = panel.hotkeys.filter(({ triggers }) => matchesEvent(combinationOf(Object.values(triggers)), shortcut))
  return [...namesOfCardsAndPresets(shortcut, panel, self), ...hotkeys.map(nameOfHotkey)]
}

/** Names the cards, toolbar actions and live presets with this shortcut, except `self`. */
export function namesOfCardsAndPresets(
  shortcut: Combination,
  panel: Panel,
  self: Binding | null = null,
): readonly string[] {
  const isOther = ({ tabId, key }: Binding) => tabId !== self?.tabId || key !== self.key
  return [
    ...bindingsOf(shortcut)
      .filter(isOther)
      .map(binding => nameOfBinding(binding, panel)),
    ...presetKeysWithShortcut(shortcut)
      .filter(key => isOther(presetBinding(key)))
      .map(nameOfPreset),
  ].filter(Boolean)
}

export function presetBinding(key: string): Binding {
  return { tabId: 'livePresets', key }
}

/** Returns an empty text if the preset is no longer installed. */
function nameOfPreset(key: string): string {
  const presets = listedPresets()
  if (!presets) return i18n.t('workflow.shortcutCardOfTab', { tab: i18n.t(tabDefinitions.livePresets.labelKey) })
  const preset = presets.find(each => bindingKeyOf(each) === key)
  return preset ? titleOf(preset) : ''
}
