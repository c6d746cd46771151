/*
 * Draws the component gallery, a page that sets the program's components and styles side by side.
 * Each section comes from a function that returns a template, and gallery joins them under the
 * theme buttons. The theme lives on the root element, the slider and tab values in module
 * variables; a handler changes one of these and calls draw, which renders the whole page again.
 * The calls at the end start everything and must stay there, because the drawing reads constants
 * declared further up.
 */
import '../styles/main.css'
import '../pages/models/models.css'
import './gallery.css'
import { html, render, type TemplateResult } from 'lit-html'
import { dialogBox } from '../components/dialog-box.ts'
import { ignoreSecondClicks } from '../components/double-click.ts'
import { emptyState } from '../components/empty-state.ts'
import { field } from '../components/field.ts'
import { icon } from '../components/icon.ts'
import { progress } from '../components/progress.ts'
import { select } from '../components/select.ts'
import { slider } from '../components/slider.ts'
import { switchRow } from '../components/switch-row.ts'
import { tabs } from '../components/tabs.ts'
import { showTooltips } from '../components/tips.ts'
import { dialogManager } from '../utils/dialog-manager.ts'
import { hideLoading, showLoading } from '../utils/loading-overlay.ts'
import { showToast, TOAST_MIN_DURATION_MS, type ToastType } from '../utils/toast.ts'
import { modelCards, resourceCards } from './cards.ts'

/** Shows every component in every state. Add #light or #dark to the address to choose the theme. */
function gallery(): TemplateResult {
  // The pressed state is worked out from root at drawing time: while its theme is 'dark', only the
  // dark button has aria-pressed true.
  return html`
    <div class="gallery-head">
      <h1 class="page-title">Components</h1>
      <div class="segmented" role="group" aria-label="Theme">
        ${['light', 'dark'].map(
          theme => html`
            <button type="button" aria-pressed=${theme === root.dataset.theme} data-theme-choice=${theme}
              @click=${() => setTheme(theme)}>${icon(theme === 'light' ? 'sun' : 'moon')}${theme}</button>
          `,
        )}
      </div>
    </div>
    ${group('Colour', 'Pink is on air, blue is your hand, ink is the next step. Everything else stays grey.', swatches())}
    ${group('Type', 'The system’s own fonts. Weight and grey make the order, not size.', typeSamples())}
    ${group('Buttons', 'One primary in view. Danger only where a dialog has said what will be lost.', buttons())}
    ${group('Fields', 'The label says what, the hint says why, the error says what to do.', fields())}
    ${group('Choices', 'On or off, one of a few, one of many.', choices())}
    ${group('Settings', 'A sheet of rows; each is a name, a reason and a control.', settings())}
    ${group('Signs', 'Short facts on a card.', signs())}
    ${group('Model card', 'Encrypted, on air, plain, corrupted, loading. The picture does the talking.', modelCards())}
    ${group('Resource card', 'A key on a keypad: lit while the audience sees it.', resourceCards())}
    ${group('Messages', 'A toast reports, a dialog asks, an empty place invites. The buttons show the real ones.', messages())}
    ${group('Progress', 'What is happening, how far, how it ended. Never a bar that only pretends.', progressStates())}
  `
}

const root = document.documentElement
/**
 * In pixels: this is the card width of the slider in fields, and it must stay within that slider's
 * 110 to 260. As a local variable it would fall back to 190 at every redraw.
 */
let volume = 190
let tab = 'expressions'

function group(title: string, description: string, content: TemplateResult): TemplateResult {
  return html`
    <section class="group">
      <header><h2>${title}</h2><p>${description}</p></header>
      <div class="group-body">${content}</div>
    </section>
  `
}

function swatches(): TemplateResult {
  // Each of these is shown with three text colours, whereas a pair below names one ground and the
  // one text colour to put on it.
  const grounds = ['bg', 'bg-sunken', 'surface', 'fill']
  // Ground first, then text: ['live-soft', 'live-text'] sets letters in var(--live-text) on
  // var(--live-soft), with --live-soft as the caption. Names go without the dashes, which swatch
  // adds.
  const pairs = [
    ['ink', 'on-ink'],
    ['live', 'on-live'],
    ['live-soft', 'live-text'],
    ['hand', 'on-hand'],
    ['hand-soft', 'hand'],
    ['success-soft', 'success'],
    ['warning-soft', 'warning'],
    ['danger-soft', 'danger'],
    ['danger', 'on-danger'],
    ['line', 'text'],
    ['line-strong', 'surface'],
    ['live-edge', 'surface'],
  ]
  const swatch = (ground: string, texts: readonly string[]) => html`
    <div class="swatch">
      <span style="background: var(--${ground})">
        ${texts.map(text => html`<b style="color: var(--${text})">Aa</b>`)}
      </span>
      <code>--${ground}</code>
    </div>
  `
  // Four grounds and twelve pairs give 16 swatches. Every pair has two names, so the empty
  // defaults only satisfy a type checker that counts indexed members as possibly undefined.
  return html`
    <div class="swatches">
      ${grounds.map(ground => swatch(ground, ['text', 'text-2', 'text-3']))}
      ${pairs.map(([ground = '', text = '']) => swatch(ground, [text]))}
    </div>
  `
}

function typeSamples(): TemplateResult {
  // Each row keeps the order language, page title, title, lead, body, on which the destructuring
  // below depends.
  const samples = [
    ['en-US', 'Model Management', 'Launching Model', 'Kohaku Summer Festival', 'Tasks that take longer show progress.'],
    ['ja-JP', 'モデル管理', 'モデルを起動中', '琥珀・夏祭り浴衣バージョン', '時間のかかる処理は進行状況を表示します。'],
    ['zh-CN', '模型管理', '正在启动模型', '琥珀狐 · 夏日祭典', '较长的任务会显示进度。'],
  ]
  // Browsers use the lang attribute to choose between Japanese and Chinese shapes of the same
  // character. Lead and body each appear twice, to compare two type styles on equal words.
  return html`
    <div class="columns">
      ${samples.map(
        ([language, page, title, lead, body]) => html`
          <div lang=${language ?? ''}>
            <div style="font: var(--type-page)">${page}</div>
            <div style="font: var(--type-title)">${title}</div>
            <div style="font: var(--type-lead)">${lead}</div>
            <div style="font: var(--type-label)">${lead}</div>
            <div>${body}</div>
            <div style="font: var(--type-small); color: var(--text-3)">${body}</div>
          </div>
        `,
      )}
    </div>
  `
}

/**
 * No button here has a click handler. The focused look comes from a class, since a document has
 * only one element with real focus and the sample has to show it at all times.
 */
function buttons(): TemplateResult {
  return html`
    <div class="row">
      <button class="btn btn-primary" type="button">${icon('sliders-horizontal')}Control Panel</button>
      <button class="btn" type="button">Browse</button>
      <button class="btn btn-ghost" type="button">${icon('refresh-cw')}Refresh</button>
      <button class="btn btn-live" type="button">${icon('eye-off')}Deactivate All Expressions</button>
      <button class="btn btn-danger" type="button">Delete</button>
      <button class="btn btn-icon" type="button" title="Edit Shortcut" aria-label="Edit Shortcut">${icon('keyboard', '⌨')}</button>
      <button class="link" type="button">Select VTS Directory</button>
    </div>
    <div class="row">
      <button class="btn btn-sm" type="button">Small</button>
      <button class="btn btn-lg" type="button">Large</button>
      <button class="btn btn-primary" type="button" aria-busy="true">Saving</button>
      <button class="btn" type="button" disabled>Disabled</button>
      <button class="btn btn-primary" type="button" disabled>Disabled</button>
      <button class="btn is-focused" type="button">Focused</button>
    </div>
  `
}

/**
 * Each id goes to field and to its control as well, and the two must be equal for a label to find
 * its control. Text typed into the plain inputs survives a redraw, because lit-html touches only
 * template parts whose values changed.
 */
function fields(): TemplateResult {
  // 'O' becomes { value: 'O', label: 'O:' }. Both selects share this list. It has no 'M', which is
  // how the select labelled Nothing chosen gets a value that fits no option.
  const drives = ['O', 'N', 'P', 'Q'].map(letter => ({ value: letter, label: `${letter}:` }))
  // Moving the width slider to 200 sets volume to 200 and draws again, which brings its text and
  // hint to '200 px'. The offset slider has no handler: its value of 40 and the --at of 40% are
  // written by hand and have to agree. The double backslashes in the folder path each stand for
  // one.
  return html`
    <div class="columns">
      ${field({
        id: 'note',
        label: 'Note',
        control: html`<input class="input" id="note" placeholder="Enter a memorable name" />`,
        hint: 'Shown on the card in place of the file name.',
      })}
      ${field({
        id: 'mail',
        label: 'E-mail *',
        control: html`<input class="input" id="mail" type="email" value="nagi@" aria-invalid="true" />`,
        error: 'Add the provider after the @.',
      })}
      ${field({ id: 'drive', label: 'Virtual Drive', control: select({ id: 'drive', options: drives, value: 'O' }) })}
      ${field({
        id: 'unknown',
        label: 'Nothing chosen',
        control: select({ id: 'unknown', options: drives, value: 'M' }),
      })}
      ${field({
        id: 'folder',
        label: 'Read-only',
        control: html`<input class="input" id="folder" readonly value="D:\\SteamLibrary\\steamapps\\common\\VTube Studio" />`,
      })}
      ${field({ id: 'off', label: 'Disabled', control: html`<input class="input" id="off" disabled value="Not now" />` })}
      ${field({
        id: 'reason',
        label: 'Reason',
        control: html`<textarea class="input" id="reason" rows="2">Birthday stream on the 14th</textarea>`,
      })}
      ${field({
        id: 'width',
        label: 'Card width',
        control: slider({
          id: 'width',
          min: 110,
          max: 260,
          value: volume,
          text: `${volume} px`,
          onInput: value => {
            volume = value
            draw()
          },
        }),
        hint: `${volume} px`,
      })}
      ${field({ id: 'colour', label: 'Colour', control: html`<input class="swatch-input" id="colour" type="color" value="#58d6a3" />` })}
      <div class="cp-value-row">
        <label for="offset">Horizontal offset</label><output>-0.20</output>
        <input class="slider slider-middle" id="offset" type="range" value="40" style="--at: 40%" />
      </div>
      <div>${checks.map(
        ([kind, text]) => html`<span class="check-hint" data-kind=${kind}><span class="icon"></span>${text}</span>`,
      )}</div>
    </div>
  `
}

/**
 * The constant assertion keeps every entry a pair, so kind and text can be taken apart without
 * undefined in their types.
 */
const checks = [
  ['', 'Checked when you leave the field'],
  ['ok', 'Found: Hoshino'],
  ['soft', 'Not found. You can go on.'],
  ['error', 'Only digits, please.'],
] as const

/**
 * Only the tabs are steered from here: onSelect stores the id and draws, and tab comes back as the
 * current one. The plain checkboxes and radio buttons keep their state in the browser, and the
 * shared name payment makes the two radio buttons exclude each other.
 */
function choices(): TemplateResult {
  return html`
    <div class="row" style="gap: 28px">
      <label class="checkbox"><input type="checkbox" checked />Skip VTS’s own assets</label>
      <label class="checkbox"><input type="checkbox" aria-invalid="true" />Must be ticked</label>
      <input class="switch" type="checkbox" role="switch" aria-label="On" checked />
      <input class="switch" type="checkbox" role="switch" aria-label="Off" />
      <input class="switch" type="checkbox" role="switch" aria-label="Disabled" disabled />
      <div class="segmented"><button type="button" aria-pressed="true">Timeline</button><button type="button">Vertical</button></div>
      ${tabs({
        label: 'Resources',
        tabs: [
          { id: 'expressions', label: 'Expressions' },
          { id: 'items', label: 'Items' },
          { id: 'cameras', label: 'Cameras' },
        ],
        current: tab,
        onSelect: id => {
          tab = id
          draw()
        },
      })}
    </div>
    <div class="choices" role="radiogroup" aria-label="Payment">
      <label><input type="radio" name="payment" checked />Alipay</label>
      <label><input type="radio" name="payment" />WeChat Pay</label>
    </div>
  `
}

/**
 * The startup row shows a setting while it is being saved: the switch is disabled and the hint
 * tells why. No row passes a handler.
 */
function settings(): TemplateResult {
  return html`
    <div class="card" style="max-width: 720px">
      ${switchRow({
        id: 'steam',
        label: 'Launch VTS via Steam',
        hint: 'Enable to use VTS remote features (requires Steam client)',
        checked: true,
      })}
      ${switchRow({
        id: 'startup',
        label: 'Start model automatically with Windows',
        hint: 'Saving startup setting...',
        checked: false,
        disabled: true,
      })}
      <div class="setting-row">
        <span class="setting-text">V1 Fallback Launcher</span>
        <button class="btn" type="button">Use V1 Launcher</button>
      </div>
      <div class="setting-row">
        <label for="wait">VTS Startup Wait</label>
        <span class="setting-number"><input class="input" id="wait" type="number" value="8" /><span>s</span></span>
      </div>
    </div>
    <dl class="detail-list">
      <dt>Free until</dt><dd>31 August, 24:00</dd>
      <dt>Code</dt><dd class="is-copied">TVR-4821-9937</dd>
    </dl>
  `
}

function signs(): TemplateResult {
  return html`
    <div class="row">
      <span class="badge badge-live">Model Loaded</span>
      <span class="badge badge-free">Free</span>
      <span class="badge badge-paid">Paid</span>
      <span class="badge badge-warning">${icon('refresh-cw')}Needs reload</span>
      <span class="badge badge-danger">Missing</span>
      <span>
        <span class="cp-shortcut-tag">Ctrl</span><span class="cp-shortcut-tag plus">+</span><span class="cp-shortcut-tag">F5</span>
      </span>
      <span class="tooltip" role="tooltip">Front/back layer</span>
    </div>
  `
}

function messages(): TemplateResult {
  // The Record type demands a text for every toast type, so a new type fails to compile until it
  // has a sample.
  const toasts: Record<ToastType, string> = {
    success: 'Deactivated 3 expressions',
    info: 'Slow Mode is not enabled',
    warning: 'The virtual drive letter was saved, but Windows startup could not be updated.',
    error: 'The current model is still running. Close VTube Studio and wait for the virtual drive to disappear.',
  }
  // A TypeScript type cannot be listed at run time, so the keys of the duration table serve as the
  // list. Object.keys returns plain strings, hence the cast.
  const types = Object.keys(TOAST_MIN_DURATION_MS) as ToastType[]
  // Each type appears twice: as a button that calls showToast and as a still copy in a stage. The
  // dialog and the loading overlay in the stages are still copies too, without handlers.
  return html`
    <div class="row">
      ${types.map(
        type =>
          html`<button class="btn" type="button" @click=${() => showToast(toasts[type], type)}>${type} toast</button>`,
      )}
      <button class="btn" type="button" @click=${askQuestion}>Question</button>
      <button class="btn" type="button" @click=${askForDetails}>Form</button>
      <button class="btn" type="button" @click=${loadForAWhile}>Loading</button>
    </div>
    <div class="columns">
      <div class="stage">
        <div class="toast-container">
          ${types.map(type => html`<div class="toast toast-${type}"><span>${toasts[type]}</span></div>`)}
        </div>
      </div>
      <div class="stage">
        <div class="dialog-overlay active">
          ${dialogBox({
            title: 'Delete Folder',
            content: html`<p class="dialog-message">Delete this folder? Items inside will not be deleted.</p>`,
            buttons: html`
              <button class="btn btn-ghost" type="button">Cancel</button>
              <button class="btn btn-danger" type="button">Delete</button>
            `,
          })}
        </div>
      </div>
      <div class="stage">
        <div class="loading-overlay"><span class="spinner"></span><span>Preparing the virtual drive…</span></div>
      </div>
    </div>
    <div class="columns">
      <div class="card">
        ${emptyState({ message: 'No model files found. Check .dat files in the VTS folder or normal models under Live2DModels.' })}
      </div>
      <div class="card">
        ${emptyState({
          isError: true,
          title: 'VTube Studio does not answer',
          message: 'Waiting for VTube Studio. This refreshes by itself once it is ready.',
          action: html`<button class="btn" type="button">${icon('refresh-cw')}Retry</button>`,
        })}
      </div>
    </div>
  `
}

function progressStates(): TemplateResult {
  const link = (text: string) => html`<button class="link" type="button">${text}</button>`
  // Only the running and the failed state get a percent. The figures are written by hand and
  // agree: 96.4 of 150.2 MB is 64.2 percent, given as 64.
  return html`
    <div class="columns">
      ${progress({ state: 'waiting', text: 'Waiting for VTube Studio', hint: 'Allow the plugin in VTube Studio', action: link('Cancel') })}
      ${progress({ state: 'running', text: 'Downloading Festival Night', percent: 64, hint: '96.4 of 150.2 MB · 8.1 MB/s', action: link('Cancel') })}
      ${progress({ state: 'done', text: 'Festival Night is installed', hint: '150.2 MB', action: link('Open') })}
      ${progress({ state: 'failed', text: 'The download stopped', percent: 41, hint: 'No connection. What is here is kept.', action: link('Retry') })}
    </div>
  `
}

/**
 * Waits until the dialog has been answered and then shows the raw answer as JSON, so the toast
 * tells what each choice gives to a caller.
 */
async function askQuestion(): Promise<void> {
  const answer = await dialogManager.show({
    title: 'Reset All Models',
    message: 'Every model goes back to the state in which it was installed.\nYour shortcuts in VTube Studio stay.',
    confirmText: 'Reset',
    secondaryText: 'Restore previous state',
    secondaryValue: 'restorePrevious',
  })
  showToast(JSON.stringify(answer))
}

/**
 * The first field names no type; the others ask for email, select, textarea and checkbox. The
 * answer is shown in a toast and goes nowhere else.
 */
async function askForDetails(): Promise<void> {
  const answer = await dialogManager.show({
    title: 'Apply for a letter',
    message: 'The letter names the channel that may stream with the model.',
    confirmText: 'Apply',
    fields: [
      { name: 'name', label: 'Channel name', required: true, placeholder: 'As shown on the platform' },
      {
        name: 'mail',
        label: 'E-mail',
        type: 'email',
        required: true,
        // Gives null for an accepted value and the message otherwise: 'nagi' gets the message,
        // 'a@b' gets null.
        validate: value => (String(value).includes('@') ? null : 'Add the provider after the @.'),
        hint: 'The letter goes to this address.',
      },
      {
        name: 'platform',
        label: 'Platform',
        type: 'select',
        options: [
          { value: 'douyin', label: 'Douyin' },
          { value: 'other', label: 'Another one' },
        ],
      },
      { name: 'note', label: 'Note', type: 'textarea', rows: 2 },
      { name: 'agreed', label: 'I have read the terms', type: 'checkbox', required: true },
    ],
  })
  showToast(JSON.stringify(answer))
}

function loadForAWhile(): void {
  showLoading('Preparing the virtual drive…')
  // There is no real work to wait for, so a timer takes the overlay away after 2000 ms, two
  // seconds.
  setTimeout(hideLoading, 2000)
}

function setTheme(theme: string): void {
  // Has to come before draw, which reads the attribute to mark the pressed button.
  root.dataset.theme = theme
  draw()
}

function draw(): void {
  // The container is the same each time, so lit-html updates the page in place and keeps its
  // elements, instead of building them anew while a slider is being dragged.
  render(gallery(), document.body)
}

// Both helpers are started once, outside draw, so that redraws do not repeat them.
ignoreSecondClicks()
showTooltips()
// '#dark' without its first character is 'dark', and a missing hash falls back to 'light'. This
// call also makes the first drawing.
setTheme(location.hash.slice(1) || 'light')
