import { html, nothing, type TemplateResult } from 'lit-html'
import { icon } from '../../../../components/icon.ts'
import { i18n } from '../../../../services/i18n.ts'
import { type GuidePose, normalizedPose, styleOfPose, usualPose } from './guide-pose.ts'
import { type CameraGuideEntry, OfficialCameraGuides } from './official-guides.ts'
import type { PoseHand } from './pose-hand.ts'

export interface GuideDiagram {
  /** Null for a framing of the creator's own. */
  readonly guide: CameraGuideEntry | null
  readonly pose: GuidePose
  /** Moves the figure; null for a picture that only shows. */
  readonly hand: PoseHand | null
}

/** How the model is to stand in the window of VTube Studio. */
export function guideDiagram({ guide, pose: given, hand }: GuideDiagram): TemplateResult {
  const pose = normalizedPose(given, usualPose(guide))
  const { x, y, scale } = pose
  const hint = guide ? OfficialCameraGuides.hint(guide) : i18n.t('cp.cameras.guideCustomHint')
  return html`
    <div class="live-preset-camera-guide guide-${guide?.layout ?? 'custom'} has-custom-pose cp-cam-guide-diagram ${hand ? 'is-editable' : ''}"
      data-guide-pose=${JSON.stringify({ x, y, scale })} style=${styleOfPose(pose)} @wheel=${hand}>
      <div class="cp-cam-guide-window">
        <div class="cp-cam-guide-title">${i18n.t('cp.cameras.vtsWindowTitle')}</div>
        <div class="cp-cam-guide-frame">
          <img class="cp-cam-guide-figure" src="assets/camera-guide-model.svg" alt="" draggable="false"
            @pointerdown=${hand} @pointermove=${hand} @pointerup=${hand} @pointercancel=${hand} />
        </div>
      </div>
      <strong>${OfficialCameraGuides.displayName(guide, i18n.t('cp.cameras.guideCustom'))}</strong>
      ${hint ? html`<span class="field-hint">${hint}</span>` : nothing}
      ${hand ? tools(hand) : nothing}
    </div>
  `
}

function tools(hand: PoseHand): TemplateResult {
  const zoom = (steps: number, name: string, sign: string, label: string) => html`
    <button class="btn btn-icon btn-sm" type="button" aria-label=${label} title=${label} data-each-click
      @click=${() => hand.zoom(steps)}>${icon(name, sign)}</button>
  `
  return html`
    <div class="cp-cam-guide-tools">
      ${zoom(-1, 'minus', '-', i18n.t('cp.cameras.guideSmaller'))}
      ${zoom(1, 'plus', '+', i18n.t('cp.cameras.guideLarger'))}
      <span class="field-hint">${i18n.t('cp.cameras.guideEditorHint')}</span>
      <button class="btn btn-ghost btn-sm" type="button" @click=${() => hand.reset()}>${i18n.t('cp.cameras.guideReset')}</button>
    </div>
  `
}
