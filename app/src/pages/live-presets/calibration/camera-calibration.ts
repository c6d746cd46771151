import { html, type TemplateResult } from 'lit-html'
import { firstFilledText } from '../../../../../shared/records.ts'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { icon } from '../../../components/icon.ts'
import { Modal } from '../../../components/modal.ts'
import { i18n } from '../../../services/i18n.ts'
import { showSuccess, showWarning } from '../../../utils/toast.ts'
import type { CPCamerasTab } from '../../control-panel/cameras/cameras-tab.ts'
import type { CameraDependency } from '../cameras/camera-dependencies.ts'
import { registerCameraDependencies } from '../cameras/register-cameras.ts'
import { picture } from '../view/media.ts'
import { markCameraBindingComplete } from './camera-binding.ts'
import { cameraGuideDiagram, cameraGuideHint, cameraGuideTitle, noteForCamera } from './camera-guide.ts'

type CamerasTab = Pick<CPCamerasTab, 'restoreCamera' | 'resetCameraView' | 'updateCameraFromCurrent'>

export interface CalibrationParts {
  readonly preset: LivePresetSummary
  /** At least one. */
  readonly cameras: readonly CameraDependency[]
  readonly camerasTab: () => CamerasTab | undefined
  /** The preset waits for it. */
  readonly runAfterBinding: boolean
}

type Action = 'preview' | 'reset' | 'save'

/** Leads through the cameras of a preset: the user moves the model in VTube Studio, and saves where it stands. */
export class CameraCalibration {
  readonly #parts: CalibrationParts
  readonly #running = new Set<Action>()
  readonly #modal: Modal<true>
  #place = 0

  constructor(parts: CalibrationParts) {
    this.#parts = parts
    this.#modal = new Modal({
      layer: 'cp-dialog-overlay',
      className: 'live-preset-window',
      // It sends its user to VTube Studio: the click that brings him back must not end it, and the preset with it
      closedBy: 'none',
      content: () => this.#view(),
    })
  }

  /** True once the user has been through all cameras. */
  async open(): Promise<boolean> {
    return (await this.#modal.open()) === true
  }

  get #camera(): CameraDependency {
    return this.#parts.cameras[this.#place] as CameraDependency
  }

  get #isLast(): boolean {
    return this.#place === this.#parts.cameras.length - 1
  }

  #go(steps: number): void {
    this.#place += steps
    this.#modal.redraw()
  }

  // What the buttons do

  #preview(): Promise<void> {
    return this.#run('preview', tab =>
      tab.restoreCamera(this.#register(), { failureText: i18n.t('livePresets.cameraPreviewFailed') }),
    )
  }

  #reset(): Promise<void> {
    return this.#run('reset', tab => tab.resetCameraView())
  }

  #save(): Promise<void> {
    const camera = this.#camera
    return this.#run('save', async tab => {
      const saved = await tab.updateCameraFromCurrent(this.#register(), { silent: true })
      if (!saved) return showWarning(i18n.t('livePresets.cameraSaveFailed', { camera: camera.displayName }))
      // The user may have gone to another camera meanwhile, or away
      if (!this.#modal.isOpen || camera !== this.#camera) return
      if (this.#isLast) {
        const text = this.#parts.runAfterBinding ? 'livePresets.cameraReadyToRun' : 'livePresets.cameraAllConfirmed'
        showSuccess(i18n.t(text))
      }
      this.#goOn()
    })
  }

  /** After the last camera all is done. */
  #goOn(): void {
    if (this.#isLast) {
      markCameraBindingComplete(this.#parts.preset)
      this.#modal.close(true)
    } else this.#go(1)
  }

  async #run(action: Action, work: (tab: CamerasTab) => Promise<void>): Promise<void> {
    const tab = this.#parts.camerasTab()
    if (!tab) return showWarning(i18n.t('livePresets.cameraModuleNotReady'))
    this.#running.add(action)
    this.#modal.redraw()
    try {
      await work(tab)
    } finally {
      this.#running.delete(action)
      this.#modal.redraw()
    }
  }

  /** Somebody may have deleted the camera since. Gives its id. */
  #register(): string {
    const { dep, cameraId } = this.#camera
    registerCameraDependencies({ ...this.#parts.preset, dependencyAssets: [dep] })
    return firstFilledText(dep.installedResourceId, dep.installedRuntimeName, cameraId)
  }

  // The dialog

  #view(): TemplateResult {
    const { cameras } = this.#parts
    const progress = { current: this.#place + 1, total: cameras.length }
    return html`
      <div class="cp-dialog live-preset-calibration" tabindex="-1">
        <header class="live-preset-detail-head">
          <div>
            <p class="live-preset-detail-kicker">${i18n.t('livePresets.cameraRebindProgress', progress)}</p>
            <h2 class="cp-dialog-title">${this.#camera.displayName}</h2>
          </div>
          <button class="btn btn-ghost btn-icon" type="button" aria-label=${i18n.t('dialog.close')}
            @click=${() => this.#modal.close()}>${icon('x', '×')}</button>
        </header>
        <p>${intro()}</p>
        <ol class="live-preset-steps">
          <li>${i18n.t('livePresets.cameraStepPreview')}</li>
          <li>${i18n.t('livePresets.cameraStepAdjust')}</li>
          <li>${i18n.t('livePresets.cameraStepSave')}</li>
        </ol>
        ${this.#reference()}
        <div class="cp-dialog-buttons">${this.#buttons()}</div>
      </div>
    `
  }

  #reference(): TemplateResult {
    const camera = this.#camera
    const note = noteForCamera(this.#parts.preset, camera)
    const title = cameraGuideTitle(camera, note)
    const image = note?.image
    return html`
      <div class="live-preset-reference">
        <div class="live-preset-reference-text"><strong>${title}</strong>${cameraGuideHint(camera, note)}</div>
        ${image ? picture({ path: image, version: image, alt: title }) : cameraGuideDiagram(camera)}
      </div>
    `
  }

  #buttons(): TemplateResult {
    const running = this.#running
    const isMoving = running.has('preview') || running.has('reset')
    const [previewText, resetText, saveText] = [
      running.has('preview') ? 'livePresets.previewingReferenceCamera' : 'livePresets.previewReferenceCamera',
      running.has('reset') ? 'livePresets.resettingCameraView' : 'livePresets.resetCameraView',
      running.has('save') ? 'livePresets.saving' : 'livePresets.saveCurrentPosition',
    ].map(key => i18n.t(key))
    const quiet = (text: string, click: () => unknown, isDisabled = false) => html`
      <button class="cp-dialog-btn cancel" type="button" data-each-click ?disabled=${isDisabled} @click=${click}>${text}</button>
    `
    return html`
      <button class="cp-dialog-btn" type="button" ?disabled=${running.has('preview')}
        @click=${() => this.#preview()}>${previewText}</button>
      ${quiet(resetText ?? '', () => this.#reset(), running.has('reset'))}
      ${quiet(i18n.t('livePresets.previous'), () => this.#go(-1), this.#place === 0)}
      <button class="cp-dialog-btn primary" type="button" ?disabled=${running.has('save') || isMoving}
        @click=${() => this.#save()}>${saveText}</button>
      ${quiet(i18n.t('livePresets.skip'), () => this.#goOn())}
      ${quiet(i18n.t('livePresets.next'), () => this.#go(1), this.#isLast)}
    `
  }
}

/** Names the button that ends each step. */
function intro(): TemplateResult {
  const [before, after] = i18n.t('livePresets.cameraRebindIntro').split('{save}')
  return html`${before}<strong>${i18n.t('livePresets.saveCurrentPosition')}</strong>${after}`
}
