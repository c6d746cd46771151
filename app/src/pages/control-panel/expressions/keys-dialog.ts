import { html, type TemplateResult } from 'lit-html'
import type { KeyTriggers } from '../../../../bridge/control-panel.ts'
import { pageObjects } from '../../../js/page-objects.ts'
import { i18n } from '../../../services/i18n.ts'
import { showWarning } from '../../../utils/toast.ts'
import { keysInWords, vtsShortcutKeys } from '../../../utils/vts-keys.ts'
import type { HotkeyRecord } from '../panel.ts'
import { askForKeyPress, type KeyDialogState, type KeyRecorder, usedByText } from '../shortcuts/key-dialog.ts'
import { namesOfCardsAndPresets } from '../shortcuts/key-users.ts'
import { combinationOf } from '../shortcuts/shortcut-support.ts'
import { nameOfHotkey } from './expression-cards.ts'
import { clear, isLoneModifier, type KeySlots, press, record, release, slotsOf, triggersOf } from './key-slots.ts'

type NamedKeys = Pick<HotkeyRecord, 'hotkeyID' | 'type' | 'name' | 'file' | 'triggers'>

/** Text keys for the control panel. The guide after a launch has its own. */
const panelTexts = { title: 'cp.editKeysTitle', hint: 'cp.editKeysHint' }

/**
 * Asks for up to three keys, to which VTube Studio listens for one of the model's hotkeys. Undefined when the user cancels.
 * `all`: the hotkeys of the model, with the keys that the user has chosen for them.
 */
export function askForKeys(
  hotkey: NamedKeys,
  all: readonly NamedKeys[],
  texts = panelTexts,
): Promise<KeyTriggers | undefined> {
  return askForKeyPress(new HotkeyRecorder(hotkey, all, texts), 'click')
}

class HotkeyRecorder implements KeyRecorder<KeyTriggers> {
  readonly #hotkey: NamedKeys
  readonly #all: readonly NamedKeys[]
  readonly #texts: typeof panelTexts
  #slots: KeySlots

  constructor(hotkey: NamedKeys, all: readonly NamedKeys[], texts: typeof panelTexts) {
    this.#hotkey = hotkey
    this.#all = all
    this.#texts = texts
    this.#slots = slotsOf(hotkey.triggers)
  }

  press(event: KeyboardEvent): boolean {
    const isNew = !this.#slots.recording && this.#slots.next === null
    if (isNew && operatesDialog(event)) return false
    // The key that opened the dialog or chose the slot may still be pressed
    if (event.repeat) return true
    const key = vtsShortcutKeys.normalizeEvent(event)
    if (!key) showWarning(i18n.t('globalOnboarding.unsupportedShortcutKey'))
    this.#slots = press(this.#slots, key)
    return true
  }

  release(): void {
    this.#slots = release(this.#slots)
  }

  state(redraw: () => void): KeyDialogState<KeyTriggers> {
    const keys = this.#recorded
    const isChanged = keys.join() !== keysOf(this.#hotkey.triggers).join()
    return {
      title: i18n.t(this.#texts.title),
      subtitle: nameOfHotkey(this.#hotkey),
      caption:
        this.#slots.heldModifiers.length > 0 ? i18n.t('workflow.shortcutHalf') : keysInWords(keys) || listening(),
      keys: html`<div class="cp-key-slots">${this.#slots.keys.map((_key, slot) => this.#slot(slot, redraw))}</div>`,
      warning: isLoneModifier(this.#slots) ? i18n.t('cp.loneModifier') : usedByText(this.#others),
      hint: i18n.t(this.#texts.hint),
      clear: null,
      confirm: i18n.t('dialog.confirm'),
      answer: isChanged ? triggersOf(this.#slots) : null,
    }
  }

  get #recorded(): readonly string[] {
    return keysOf(triggersOf(this.#slots))
  }

  /** Names of the model's other hotkeys with the same keys, and of the cards and live presets that react to them, too. */
  get #others(): readonly string[] {
    const keys = [...this.#recorded].sort().join()
    const hasKeys = ({ hotkeyID, triggers }: NamedKeys) =>
      hotkeyID !== this.#hotkey.hotkeyID && keysOf(triggers).sort().join() === keys
    if (keys === '') return []
    const shortcut = combinationOf(this.#recorded)
    const inLauncher = shortcut ? namesOfCardsAndPresets(shortcut, pageObjects.controlPanelPage) : []
    return [...this.#all.filter(hasKeys).map(nameOfHotkey), ...inLauncher]
  }

  #slot(slot: number, redraw: () => void): TemplateResult {
    const slots = this.#slots
    const change = (next: KeySlots) => {
      this.#slots = next
      redraw()
    }
    const choose = () => change(record(slots, slot))
    const chooseByKey = (event: KeyboardEvent) => {
      if (event.key === 'Enter' || event.key === ' ') choose()
    }
    const key = slots.keys[slot] ?? null
    // While no keys are recorded, the next key goes into the first slot without a click
    const isAwaited = slots.recording ? slots.recording.slot === slot : slot === 0 && this.#recorded.length === 0
    const label = `${i18n.t('cp.key')} ${slot + 1}`
    return html`
      <div class="cp-key-slot ${isAwaited ? 'recording' : ''}">
        <label for="cp-key-${slot + 1}">${label}</label>
        <input id="cp-key-${slot + 1}" readonly placeholder=${i18n.t('cp.clickToRecord')}
          .value=${key === null || isAwaited ? i18n.t('cp.pressKey') : keysInWords([key])}
          @click=${choose} @keydown=${chooseByKey} />
        <button class="cp-key-clear" type="button" title=${i18n.t('cp.clear')} aria-label="${i18n.t('cp.clear')}: ${label}"
          @click=${() => change(clear(slots, slot))}>✕</button>
      </div>
    `
  }
}

function listening(): string {
  return i18n.t('workflow.shortcutListening')
}

function keysOf({ Trigger1, Trigger2, Trigger3 }: KeyTriggers): string[] {
  return [Trigger1, Trigger2, Trigger3].filter(Boolean)
}

/**
 * Keys that move the focus, press a focused button or close a focused message. They are recorded with a modifier, or
 * after a click on a slot.
 */
function operatesDialog({ key, ctrlKey, altKey, target }: KeyboardEvent): boolean {
  if (ctrlKey || altKey) return false
  const isOnControl = (target as Element | null)?.matches?.('button, input, .toast') ?? false
  return key === 'Tab' || key === 'Escape' || (isOnControl && (key === 'Enter' || key === ' '))
}
