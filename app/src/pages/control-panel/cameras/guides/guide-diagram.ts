/*
 * Draws the reference figure in a mock window, with the framing's name, its hint and, for an
 * editable diagram, buttons for zoom and reset. The pose is normalised first, then goes to the
 * page as CSS variables and as JSON in a data attribute. Nothing is stored here: moves go to
 * `poseDrag`, and the caller has to render again to show the new pose.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { icon } from '../../../../components/icon.ts'
import { i18n } from '../../../../services/i18n.ts'
import { defaultPose, type GuidePose, normalizedPose, styleOfPose } from './guide-pose.ts'
import { type CameraGuideEntry, OfficialCameraGuides } from './official-guides.ts'
import type { PoseDrag } from './pose-drag.ts'

export interface GuideDiagram {
  /** Null for a creator's own framing. */
  readonly guide: CameraGuideEntry | null
  readonly pose: GuidePose
  /** Lets the creator move the figure. Null if the diagram is only an example. */
  readonly poseDrag: PoseDrag | null
}

/** Shows how the model should stand in the window of VTube Studio. */
export function guideDiagram({ guide, pose: given, poseDrag }: GuideDiagram): TemplateResult {
  // Missing or invalid numbers come from the framing's own default: for the layout `half-body`, a
  // pose with only x = 40 becomes x 40, y 112, scale 80.
  const pose = normalizedPose(given, defaultPose(guide))
  const { x, y, scale } = pose
  const hint = guide ? OfficialCameraGuides.hint(guide) : i18n.t('cp.cameras.guideCustomHint')
  // lit-html takes `poseDrag` itself as listener because it has `handleEvent`. With null no
  // listener is attached, so an example neither moves nor stops the wheel from scrolling the page.
  return html`
    <div class="live-preset-camera-guide guide-${guide?.layout ?? 'custom'} has-custom-pose cp-cam-guide-diagram ${poseDrag ? 'is-editable' : ''}"
      data-guide-pose=${JSON.stringify({ x, y, scale })} style=${styleOfPose(pose)} @wheel=${poseDrag}>
      <div class="cp-cam-guide-window">
        <div class="cp-cam-guide-title">${i18n.t(poseDrag ? 'cp.cameras.vtsWindowTitle' : 'cp.cameras.exampleTitle')}</div>
        <div class="cp-cam-guide-frame">
          <img class="cp-cam-guide-figure" src="assets/camera-guide-model.svg" alt="" draggable="false"
            @pointerdown=${poseDrag} @pointermove=${poseDrag} @pointerup=${poseDrag} @pointercancel=${poseDrag} />
        </div>
      </div>
      <strong>${OfficialCameraGuides.displayName(guide, i18n.t('cp.cameras.guideCustom'))}</strong>
      ${hint ? html`<span class="field-hint">${hint}</span>` : nothing}
      ${poseDrag ? tools(poseDrag) : nothing}
    </div>
  `
}

function tools(poseDrag: PoseDrag): TemplateResult {
  // `steps` may be negative. PoseDrag adds 8 to the scale for each step, so one click on plus
  // turns 52 into 60.
  const zoom = (steps: number, name: string, symbol: string, label: string) => html`
    <button class="btn btn-icon btn-sm" type="button" aria-label=${label} title=${label} data-each-click
      @click=${() => poseDrag.zoom(steps)}>${icon(name, symbol)}</button>
  `
  return html`
    <div class="cp-cam-guide-tools">
      ${zoom(-1, 'minus', '-', i18n.t('cp.cameras.guideSmaller'))}
      ${zoom(1, 'plus', '+', i18n.t('cp.cameras.guideLarger'))}
      <span class="field-hint">${i18n.t('cp.cameras.guideEditorHint')}</span>
      <button class="btn btn-ghost btn-sm" type="button" @click=${() => poseDrag.reset()}>${i18n.t('cp.cameras.guideReset')}</button>
    </div>
  `
}
