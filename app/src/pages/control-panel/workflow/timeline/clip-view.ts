/*
 * Draws one clip of the timeline, either a step or a piece of music, from a position that the
 * layout has already worked out. The host supplies the selection and how a step is displayed; both
 * kinds share the state classes, the style and the buttons. The data attributes carry the ids and
 * the kind of the clip. Waveform paths are cached because drawing is repeated during a drag.
 */
import { html, nothing, svg, type TemplateResult } from 'lit-html'
import { classMap } from 'lit-html/directives/class-map.js'
import { icon } from '../../../../components/icon.ts'
import { i18n } from '../../../../services/i18n.ts'
import { type Clip, lengthOf } from '../clips/clip.ts'
import { moduleIcon } from '../editor/step-display.ts'
import type { WorkflowHost } from '../host.ts'
import { formatMs } from '../timeline-model.ts'
import type { WorkflowAudioClip, WorkflowStep } from '../workflow-records.ts'
import type { DrawnClip } from './timeline-layout.ts'
import { barHeights, maxBarHeight, wavePath } from './wave.ts'

/**
 * Widths in pixels. A clip below the narrow limit is also below this one, so it gets both classes.
 */
const compactBelow = 136
/** A narrower clip has no room for its times. */
const narrowBelow = 76
const musicColor = '#2563eb'

export function clipView(host: WorkflowHost, drawn: DrawnClip): TemplateResult {
  const { clip } = drawn
  // The check of `kind` also tells TypeScript which type `clip.data` has.
  return clip.kind === 'step' ? stepClip(host, drawn, clip.data) : audioClip(host, drawn, clip.data)
}

function stepClip(host: WorkflowHost, drawn: DrawnClip, step: WorkflowStep): TemplateResult {
  const { name, icon: glyph, color, kind, missing, skipReason, needsReload } = host._resolveStepDisplay(step)
  // Steps of fixed length get no handles on either edge.
  const isResizable = !host._stepHasFixedDuration(step)
  const classes = {
    ...statesOf(host, drawn),
    'is-compact': drawn.width < compactBelow,
    'is-narrow': drawn.width < narrowBelow,
    'is-edited': host._editedStepId === step.id,
    'is-off': !step.enabled,
    missing,
    'needs-reload': needsReload,
  }
  // A missing resource shows a warning in place of the module's icon.
  const clipIcon = missing ? icon('triangle-alert', glyph) : moduleIcon(step.moduleId, glyph)
  // The second row shows one text: the reason for skipping first, then a change of expression,
  // then the kind. When the step is skipped, the full sentence is added to the tooltip of its
  // name.
  return html`
    <div class="cp-wf-timeline-clip cp-wf-step-row ${classMap(classes)}" data-step-id=${step.id} data-clip-kind="step"
      data-module-id=${step.moduleId} data-step-type=${step.type} style=${styleOf(drawn, color)}>
      ${isResizable ? edge('left', 'workflow.resizeStartTitle') : nothing}
      <div class="cp-wf-clip-name" title=${skipReason ? `${name} · ${i18n.t(skipReason.sentence)}` : name}>${clipIcon}<span>${name}</span></div>
      <div class="cp-wf-clip-module">${skipReason ? i18n.t(skipReason.label) : host._expressionChange(step) || kind}</div>
      <div class="cp-wf-clip-time">${timesOf(drawn.clip)}</div>
      <div class="cp-wf-clip-actions">
        ${button('cp-wf-step-config', { stepId: step.id }, 'workflow.editStep', icon('settings', '⚙'))}
        ${button('cp-wf-step-delete', { stepId: step.id }, 'cp.delete', icon('x', '×'))}
      </div>
      ${isResizable ? edge('right', 'workflow.resizeDurationTitle') : nothing}
    </div>
  `
}

/**
 * Music has no resize handles and no classes for small widths. Its colour is the same for all
 * clips, and a missing file replaces the times with a message.
 */
function audioClip(host: WorkflowHost, drawn: DrawnClip, clip: WorkflowAudioClip): TemplateResult {
  const classes = { ...statesOf(host, drawn), missing: clip.missing }
  return html`
    <div class="cp-wf-timeline-clip cp-wf-audio-clip ${classMap(classes)}" data-clip-kind="audio" data-audio-id=${clip.id}
      style=${styleOf(drawn, musicColor)}>
      <div class="cp-wf-clip-name" title=${clip.name}>${icon('music', '🎵')}<span>${clip.name}</span></div>
      ${waveform(clip, drawn.width)}
      <div class="cp-wf-clip-time">${clip.missing ? i18n.t('workflow.audioMissing') : timesOf(drawn.clip)}</div>
      <div class="cp-wf-clip-actions">
        ${button('cp-wf-audio-delete', { audioId: clip.id }, 'workflow.deleteAudio', icon('x', '×'))}
      </div>
    </div>
  `
}

/**
 * The selection is looked up by the key of the drawn clip, not by the id in its data. A copy
 * preview also counts as dragging, so it has both classes.
 */
function statesOf({ _selectedStepIds }: WorkflowHost, { key, state }: DrawnClip) {
  return {
    selected: _selectedStepIds.has(key),
    dragging: state === 'dragging' || state === 'copy-preview',
    'copy-preview': state === 'copy-preview',
    resizing: state === 'resizing',
  }
}

/**
 * The colour goes into the style attribute as it is, so it must be a CSS colour and nothing more.
 */
function styleOf({ left, width }: DrawnClip, color: string): string {
  return `left: ${left}px; width: ${width}px; --wf-step-color: ${color}`
}

function edge(side: 'left' | 'right', title: string): TemplateResult {
  return html`<span class="cp-wf-clip-resize cp-wf-clip-resize-${side}" data-resize-edge=${side} title=${i18n.t(title)}></span>`
}

/**
 * Renders a button of a clip. Tab skips the button, because the keyboard has its own keys for editing and deleting
 * clips.
 */
function button(
  className: string,
  { stepId, audioId }: { readonly stepId?: string; readonly audioId?: string },
  title: string,
  glyph: TemplateResult,
): TemplateResult {
  // The button contains only an icon, so the same text serves as its tooltip and its accessible
  // name.
  const text = i18n.t(title)
  // `nothing` makes lit-html leave the attribute out, so a step's button has no `data-audio-id`
  // and a music button no `data-step-id`.
  return html`
    <button class="cp-action-btn ${className}" type="button" tabindex="-1" title=${text} aria-label=${text}
      data-step-id=${stepId ?? nothing} data-audio-id=${audioId ?? nothing}>${glyph}</button>
  `
}

/**
 * Shows the start and the length, not the end. A clip at 60 000 ms that lasts 2500 ms reads
 * "1:00.00 · 2.50s".
 */
function timesOf(clip: Clip): string {
  // Music has neither flag. The empty object leaves both undefined, so no extra words are added.
  const { loopTrigger, retriggerAtEnd } = clip.kind === 'step' ? clip.data : {}
  return [
    formatMs(clip.data.startMs),
    formatMs(lengthOf(clip)),
    ...(loopTrigger ? [i18n.t('workflow.loop')] : []),
    ...(retriggerAtEnd ? [i18n.t('workflow.retriggerAtEnd')] : []),
  ].join(' · ')
}

function waveform(clip: WorkflowAudioClip, width: number): TemplateResult {
  const { path, count } = waveOf(clip, width)
  // The view box is as wide as the number of bars, and `preserveAspectRatio="none"` stretches it
  // to the size of the element. The path needs the `svg` tag because lit-html parses a nested
  // template on its own, and `html` would create an element outside the SVG namespace.
  return html`
    <svg class="cp-wf-waveform" viewBox="0 0 ${count} ${maxBarHeight}" preserveAspectRatio="none" aria-hidden="true">
      ${svg`<path d=${path}></path>`}
    </svg>
  `
}

/**
 * One drawn waveform. `width` is the clip width it was made for and decides whether it can be used
 * again.
 */
interface Wave {
  readonly width: number
  readonly count: number
  readonly path: string
}

/**
 * Waveform paths of clips that were drawn before. Clips are drawn with each frame of a drag, and a path has up to 1600
 * bars.
 */
const waves = new WeakMap<WorkflowAudioClip['waveform'], Wave>()

function waveOf(clip: WorkflowAudioClip, width: number): Wave {
  // The key is the waveform object itself, so a clip that gets a new one misses the cache, and the
  // old entry can be freed with its object.
  const known = waves.get(clip.waveform)
  if (known?.width === width) return known
  const heights = barHeights(clip, width)
  const wave = { width, count: heights.length, path: wavePath(heights) }
  // Replaces the entry for the previous width. Moving a clip keeps its width and uses the path
  // again, while resizing or zooming computes a new one.
  waves.set(clip.waveform, wave)
  return wave
}
