import { html, type TemplateResult } from 'lit-html'
import type { KeyTriggers } from '../../../../bridge/control-panel.ts'
import { icon } from '../../../components/icon.ts'
import { Modal } from '../../../components/modal.ts'
import { i18n } from '../../../services/i18n.ts'
import { showWarning } from '../../../utils/toast.ts'
import { vtsShortcutKeys } from '../../../utils/vts-keys.ts'
import { clear, isLoneModifier, type KeySlots, press, record, release, slotsOf, triggersOf } from './key-slots.ts'

/** Names of the texts that differ from place to place. */
const panelTexts = {
  title: 'cp.editKeysTitle',
  hint: 'cp.editKeysHint',
  clickToRecord: 'cp.clickToRecord',
  pressKey: 'cp.pressKey',
}

type KeysTexts = typeof panelTexts

/** Lets the user press up to three keys for a hotkey. Undefined when he backs out. */
export async function askForKeys(
  hotkeyName: string,
  present: KeyTriggers,
  texts: KeysTexts = panelTexts,
): Promise<KeyTriggers | undefined> {
  let slots = slotsOf(present)
  const change = (next: KeySlots) => {
    slots = next
    dialog.redraw()
  }
  const dialog = new Modal<KeyTriggers>({
    layer: 'cp-dialog-overlay',
    // Escape is a key that can be chosen; pressed once too often, it must not cost the others
    closedBy: 'click',
    content: modal => view(hotkeyName, texts, slots, change, modal),
  })
  const listening = new AbortController()
  let latest: KeyboardEvent | null = null
  const listen = (event: KeyboardEvent) => {
    if (latest && !isHeld(latest, event)) letGo()
    latest = event
    if (!slots.recording && slots.next === null) return
    event.preventDefault()
    event.stopImmediatePropagation()
    // The key that chose the slot may still be held down
    if (event.repeat) return
    const key = vtsShortcutKeys.normalizeEvent(event)
    if (!key) showWarning(i18n.t('globalOnboarding.unsupportedShortcutKey'))
    change(press(slots, key))
  }
  // Ahead of all that listens for keys, also of the dialogs' own Escape
  window.addEventListener('keydown', listen, { capture: true, signal: listening.signal })
  const letGo = () => change(release(slots))
  window.addEventListener('keyup', letGo, { capture: true, signal: listening.signal })
  window.addEventListener('blur', letGo, { signal: listening.signal })
  const answer = await dialog.open()
  listening.abort()
  return answer
}

/** Another program may have got the key-up. A key that is held repeats itself, and events name the modifiers. */
function isHeld({ code, timeStamp }: KeyboardEvent, now: KeyboardEvent): boolean {
  const modifier = /^(Shift|Control|Alt)/.exec(code)?.[0]
  if (!modifier) return now.timeStamp - timeStamp < 1500
  return now.getModifierState(modifier) || (code === 'AltRight' && now.getModifierState('AltGraph'))
}

function view(
  hotkeyName: string,
  texts: KeysTexts,
  slots: KeySlots,
  change: (next: KeySlots) => void,
  dialog: Modal<KeyTriggers>,
): TemplateResult {
  return html`
    <div class="cp-dialog" tabindex="-1">
      <header>
        <div class="cp-dialog-title">${i18n.t(texts.title)}</div>
        <div class="cp-dialog-subtitle">${hotkeyName}</div>
      </header>
      <div class="cp-key-slots">${slots.keys.map((_key, slot) => slotView(texts, slots, slot, change))}</div>
      ${
        isLoneModifier(slots) && slots.next === null
          ? html`<span class="check-hint" data-kind="soft" role="status">${icon('triangle-alert')}${i18n.t('cp.loneModifier')}</span>`
          : html`<span class="field-hint">${i18n.t(texts.hint)}</span>`
      }
      <div class="cp-dialog-buttons">
        <button class="cp-dialog-btn cancel" type="button" @click=${() => dialog.close()}>${i18n.t('dialog.cancel')}</button>
        <button class="cp-dialog-btn primary" type="button" @click=${() => dialog.close(triggersOf(slots))}
        >${i18n.t('dialog.confirm')}</button>
      </div>
    </div>
  `
}

function slotView(texts: KeysTexts, slots: KeySlots, slot: number, change: (next: KeySlots) => void): TemplateResult {
  const key = slots.keys[slot] ?? null
  const label = `${i18n.t('cp.key')} ${slot + 1}`
  const choose = () => change(record(slots, slot))
  const chooseByKey = (event: KeyboardEvent) => {
    if (event.key === 'Enter' || event.key === ' ') choose()
  }
  return html`
    <div class="cp-key-slot ${slots.recording?.slot === slot ? 'recording' : ''}">
      <label for="cp-key-${slot + 1}">${label}</label>
      <input id="cp-key-${slot + 1}" readonly placeholder=${i18n.t(texts.clickToRecord)}
        .value=${key === null ? i18n.t(texts.pressKey) : vtsShortcutKeys.displayName(key)}
        @click=${choose} @keydown=${chooseByKey} />
      <button class="cp-key-clear" type="button" title=${i18n.t('cp.clear')} aria-label="${i18n.t('cp.clear')}: ${label}"
        @click=${() => change(clear(slots, slot))}>✕</button>
    </div>
  `
}
