import { html, render, type TemplateResult } from 'lit-html'
import { ref } from 'lit-html/directives/ref.js'
import { icon } from '../../../../components/icon.ts'
import { i18n } from '../../../../services/i18n.ts'
import { summary } from './cleanup-settings.ts'

/**
 * Renders the buttons that clear the scene and open the cleanup settings. The page handles their clicks by
 * `data-action`.
 */
export function renderControls(className = ''): TemplateResult {
  return html`<div class="cp-playback-cleanup ${className}" ${ref(draw)}></div>`
}

/** Redraws these buttons wherever they are, after a change of the settings or the language. */
export function refreshControls(): void {
  for (const group of document.querySelectorAll('.cp-playback-cleanup')) draw(group)
}

function draw(group: Element | undefined): void {
  if (!(group instanceof HTMLElement)) return
  const [label, title] = group.className.includes('live-preset') ? texts.livePresets : texts.workflow
  const buttons = html`
    <button class="btn btn-live" type="button" data-action="playback-cleanup-run" title=${i18n.t(title, { items: summary() })}>
      ${icon('eye-off', '🧹')}${i18n.t(label)}
    </button>
    <button class="btn btn-icon" type="button" data-action="playback-cleanup-settings"
      title=${i18n.t('cp.playbackCleanup.settingsTitle')}>${icon('settings', '⚙')}</button>
  `
  render(buttons, group)
}

const texts = {
  workflow: ['cp.playbackCleanup.runButton', 'cp.playbackCleanup.runTitle'],
  livePresets: ['cp.playbackCleanup.resetButton', 'cp.playbackCleanup.resetTitle'],
} as const
