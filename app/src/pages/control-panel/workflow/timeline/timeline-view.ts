/*
 * Turns a computed `TimelineLayout` into lit-html templates: the ruler, the playhead, the lanes
 * with their clips, and the previews of a drag. Sizes reach the stylesheet as custom properties on
 * the outer element. `timelineView` renders the lanes through `laneView`, which leaves clips to
 * `clipView` and adds the preview of a card. Nothing here listens to events or keeps state. The
 * class names and data attributes are what the timeline's controller looks for to tell what was
 * pressed.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { classMap } from 'lit-html/directives/class-map.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { icon } from '../../../../components/icon.ts'
import { i18n } from '../../../../services/i18n.ts'
import type { CPResource } from '../../resource.ts'
import { moduleIcon } from '../editor/step-display.ts'
import type { WorkflowHost } from '../host.ts'
import { stepStyleOf } from '../step-types.ts'
import { formatMs } from '../timeline-model.ts'
import { clipView } from './clip-view.ts'
import { type Frame, labelWidth, rulerHeight, type Span, zoomOf } from './geometry.ts'
import { laneLabel } from './lane-labels.ts'
import type { Dragged, DrawnLane, TimelineLayout } from './timeline-layout.ts'

/**
 * Renders the visible part of the timeline. `Playhead` positions the playhead, which moves more often than this is
 * rendered.
 */
export function timelineView(host: WorkflowHost, layout: TimelineLayout, dragged: Dragged | null): TemplateResult {
  const { scale, clipHeight, trackWidth, tickWidth, lanesHeight, lanes, above, below, isEmpty } = layout
  const count = host._selectedStepIds.size
  // Only the lanes in view are rendered. The padding of `above` and `below` takes the place of the
  // others, so that the scroll height stays the same. Lanes are keyed by track id, so an element
  // stays with its track as the view scrolls. The time in the playhead is static text, which
  // lit-html doesn't write again on later renders, so whatever has been put there since stays.
  return html`
    <div class="cp-wf-timeline-wrap"
      style="--wf-zoom: ${zoomOf(scale)}; --wf-clip-height: ${clipHeight}px; --wf-tick: ${tickWidth}px; --wf-lanes: ${lanesHeight}px">
      <div class="cp-wf-timeline-canvas" style="width: ${trackWidth + labelWidth}px">
        <div class="cp-wf-selection-status" role="status" ?hidden=${count === 0}>${selectedCount(count)}</div>
        <div class="cp-wf-time-ruler" style="width: ${trackWidth}px">
          ${layout.ticks.map(
            ({ left, timeMs }) =>
              html`<span class="cp-wf-time-tick" style="left: ${left}px">${formatMs(timeMs)}</span>`,
          )}
        </div>
        <div class="cp-wf-playhead" role="slider" tabindex="0" aria-label=${i18n.t('workflow.playhead')}>
          <span class="cp-wf-playhead-time">0.00s</span><span class="cp-wf-playhead-handle"></span>
        </div>
        <div class="cp-wf-lanes" style="padding: ${above}px 0 ${below}px">
          ${repeat(
            lanes,
            ({ track }) => track.id,
            lane => laneView(host, lane, trackWidth),
          )}
        </div>
        ${isEmpty ? html`<p class="cp-wf-empty-hint">${i18n.t('workflow.emptySteps')}</p>` : nothing}
        <button class="btn btn-ghost btn-sm cp-wf-track-add-bottom" type="button" data-each-click
          title=${i18n.t('workflow.addTrack')}>
          ${icon('plus', '＋')}${i18n.t('workflow.addTrackLabel', { index: layout.nextLaneNumber })}
        </button>
        ${dragged?.kind === 'frame' ? frameView(dragged.frame) : nothing}
      </div>
    </div>
  `
}

function selectedCount(count: number): TemplateResult {
  // Splits the translated text around the number to set it in bold: for 3, a text like "3 clips
  // selected" gives an empty start and " clips selected". The translation must contain the number
  // once, in plain digits. Without it, the whole text would stand before the number.
  const [before = '', after = ''] = i18n.t('workflow.selectedClips', { count }).split(String(count))
  return html`${before}<b>${count}</b>${after}`
}

function laneView(host: WorkflowHost, { track, clips, isTarget, card }: DrawnLane, width: number): TemplateResult {
  // Used twice, as tooltip and as label for screen readers, because the button itself shows only a
  // cross.
  const deletion = i18n.t('workflow.deleteTrack')
  // Both the lane and its track carry the lane's id, and so does the delete button. Clips are
  // keyed, so an element stays with its clip when others appear or go, and a copy preview has a
  // key of its own beside its original.
  return html`
    <div class="cp-wf-lane" data-lane-id=${track.id}>
      <div class="cp-wf-lane-label" title=${laneLabel(track)}>
        <span>${laneLabel(track)}</span>
        <button class="cp-delete-btn cp-wf-track-delete" type="button" data-lane-id=${track.id} title=${deletion}
          aria-label=${deletion}>×</button>
      </div>
      <div class="cp-wf-lane-track ${classMap({ 'drag-over': isTarget })}" data-lane-id=${track.id} style="width: ${width}px">
        ${repeat(
          clips,
          ({ key }) => key,
          clip => clipView(host, clip),
        )}
        ${card ? cardView(card) : nothing}
      </div>
    </div>
  `
}

/** Shows where a card that is dragged in from the materials would land. */
function cardView({ left, width, resource }: Span & { readonly resource: CPResource }): TemplateResult {
  const { moduleId, type, name, id } = resource
  // Renamed because `icon` is already the imported function.
  const { icon: glyph, color } = stepStyleOf(type)
  // Placed inside the lane's track, so `left` needs no allowance for the label, unlike the frame
  // below. A card without a name shows its id.
  return html`
    <div class="cp-wf-timeline-clip cp-wf-resource-drop-preview" aria-hidden="true" data-module-id=${moduleId}
      style="left: ${left}px; width: ${width}px; --wf-step-color: ${color}">
      <div class="cp-wf-clip-name">${moduleIcon(moduleId, glyph)}<span>${name || id}</span></div>
      <div class="cp-wf-clip-time">${i18n.t('workflow.dropHere')}</div>
    </div>
  `
}

function frameView({ left, top, right, bottom }: Frame): TemplateResult {
  // The frame is measured from the corner where the lanes' tracks begin, but the box is placed in
  // the whole canvas. The width of the labels and the height of the ruler are therefore added to
  // its position, not to its size. A frame from 100 to 300 is 200 pixels wide and starts 100
  // pixels after the labels. `right` and `bottom` must not be less than `left` and `top`, as CSS
  // ignores negative sizes.
  return html`
    <div class="cp-wf-selection-box"
      style="left: ${labelWidth + left}px; top: ${rulerHeight + top}px; width: ${right - left}px; height: ${bottom - top}px"></div>
  `
}
