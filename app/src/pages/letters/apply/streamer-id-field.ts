import { html, nothing, render, type TemplateResult } from 'lit-html'
import { icon } from '../../../components/icon.ts'
import { getDouyinUidTutorial } from '../guide/uid-tutorial.ts'
import { letterForm } from '../letter-form.ts'
import type { StreamerIdCheckState } from './streamer-id-check.ts'

/** Adds a link to the illustrated guide beside the field's label, unless it is there already. */
export function ensureStreamerIdTutorialTrigger(input: HTMLElement): HTMLElement {
  const row = ensureElement(input, letterForm.STREAMER_ID_HELP_CLASS)
  const openGuide = (event: Event) => {
    event.preventDefault()
    getDouyinUidTutorial().open()
  }
  render(
    html`
      <span class=${letterForm.STREAMER_ID_HELP_HINT_CLASS}>${letterForm.STREAMER_ID_HELP_HINT_TEXT}</span>
      <button class="link link-button ${letterForm.STREAMER_ID_TRIGGER_CLASS}" type="button" title="查看抖音主播ID 获取图文教程"
        @click=${openGuide}>${letterForm.STREAMER_ID_TRIGGER_TEXT}</button>
    `,
    row,
  )
  return row
}

/** Returns the element that shows the result of the ID check, and adds it below the field if necessary. */
export function ensureStreamerIdStatusElement(input: HTMLElement): HTMLElement {
  return ensureElement(input, letterForm.STREAMER_ID_STATUS_CLASS)
}

export function renderStreamerIdStatus(state: StreamerIdCheckState, element: HTMLElement): void {
  const { look, content } = statusOf(state)
  for (const each of ['is-checking', 'is-ok', 'is-warn']) element.classList.toggle(each, each === look)
  element.parentElement?.classList.toggle('is-checked', look !== '')
  render(content, element)
}

function statusOf(state: StreamerIdCheckState): { look: string; content: TemplateResult | typeof nothing } {
  if (state.idle || state.notApplicable) return { look: '', content: nothing }
  if (state.pending) return { look: 'is-checking', content: html`${icon('hourglass', '⏳')} 正在验证抖音ID…` }
  if (state.valid && !state.blocking) {
    const name = state.nickname && `（${state.nickname}）`
    return { look: 'is-ok', content: html`${icon('check', '✓')} 抖音ID 验证通过${name}` }
  }
  return { look: 'is-warn', content: html`${icon('triangle-alert', '⚠')} ${state.message}` }
}

/** Returns the element with this class beside the field, and adds it if necessary. */
function ensureElement(input: HTMLElement, className: string): HTMLElement {
  const group = input.parentElement
  const found = group?.querySelector<HTMLElement>(`.${className}`)
  if (found) return found
  const part = document.createElement('div')
  part.className = className
  group?.append(part)
  return part
}
