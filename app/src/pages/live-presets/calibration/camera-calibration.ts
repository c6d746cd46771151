import { html, type TemplateResult } from 'lit-html'
import { firstFilledText } from '../../../../../shared/records.ts'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { icon } from '../../../components/icon.ts'
import { Modal } from '../../../components/modal.ts'
import { i18n } from '../../../services/i18n.ts'
import { showSuccess, showWarning } from '../../../utils/toast.ts'
import type { CPCamerasTab } from '../../control-panel/cameras/cameras-tab.ts'
import { markCalibrated } from '../cameras/calibrated-cameras.ts'
import type { CameraDependency } from '../cameras/camera-dependencies.ts'
import { registerCameraDependencies } from '../cameras/register-cameras.ts'
import { imageView } from '../view/media.ts'
import { markCameraBindingComplete, needsCalibration } from './camera-binding.ts'
import { cameraGuideDiagram, cameraGuideHint, cameraGuideTitle, noteForCamera } from './camera-guide.ts'

type CamerasTab = Pick<CPCamerasTab, 'restoreCamera' | 'resetCameraView' | 'updateCameraFromCurrent'>

export interface CalibrationOptions {
  readonly preset: LivePresetSummary
  /** The cameras to calibrate: at least one. */
  readonly cameras: readonly CameraDependency[]
  readonly camerasTab: () => CamerasTab | undefined
  /** True if the preset starts when this dialog is done. */
  readonly runAfterBinding: boolean
}

type Action = 'preview' | 'reset' | 'save'

/**
 * Dialog that shows a preset's cameras one after the other. The user moves the model in VTube Studio and saves its
 * position.
 */
export class CameraCalibration {
  readonly #options: CalibrationOptions
  /** The cameras that the user must save: the new ones after an update, or else all. */
  readonly #asked: readonly CameraDependency[]
  readonly #running = new Set<Action>()
  readonly #modal: Modal<true>
  #index: number

  constructor(options: CalibrationOptions) {
    this.#options = options
    const missing = this.#missing
    this.#asked = missing.length > 0 ? missing : options.cameras
    this.#index = options.cameras.indexOf(this.#asked[0] as CameraDependency)
    this.#modal = new Modal({
      layer: 'cp-dialog-overlay',
      className: 'live-preset-window',
      // A click outside must not close the dialog: the user comes back from VTube Studio with such a click, and the
      // preset would be cancelled
      closedBy: 'none',
      content: () => this.#view(),
    })
  }

  /** Resolves to true if the user has been through all cameras. */
  async open(): Promise<boolean> {
    return (await this.#modal.open()) === true
  }

  get #camera(): CameraDependency {
    return this.#options.cameras[this.#index] as CameraDependency
  }

  /** The cameras that the user has not saved yet. */
  get #missing(): readonly CameraDependency[] {
    const { cameras, preset } = this.#options
    return cameras.filter(camera => needsCalibration(camera, preset))
  }

  /** The index of the next camera that the user must save, or -1. */
  get #nextAsked(): number {
    return this.#options.cameras.findIndex((camera, index) => index > this.#index && this.#asked.includes(camera))
  }

  #show(index: number): void {
    this.#index = index
    this.#modal.redraw()
  }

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
      const id = this.#register()
      const saved = await tab.updateCameraFromCurrent(id, { silent: true })
      if (!saved) return showWarning(i18n.t('livePresets.cameraSaveFailed', { camera: camera.displayName }))
      markCalibrated(id)
      // The user may have switched to another camera or closed the dialog in the meantime
      if (!this.#modal.isOpen || camera !== this.#camera) return
      if (this.#nextAsked < 0) {
        const text = this.#options.runAfterBinding ? 'livePresets.cameraReadyToRun' : 'livePresets.cameraAllConfirmed'
        showSuccess(i18n.t(text))
      }
      this.#showNext()
    })
  }

  /** Shows the next camera to save. After the last one, marks the preset's cameras as saved and closes the dialog. */
  #showNext(): void {
    const next = this.#nextAsked
    if (next < 0) {
      markCameraBindingComplete(this.#options.preset)
      this.#modal.close(true)
    } else this.#show(next)
  }

  async #run(action: Action, work: (tab: CamerasTab) => Promise<void>): Promise<void> {
    const tab = this.#options.camerasTab()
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

  /** Registers the camera again, in case the user has deleted it, and returns its id. */
  #register(): string {
    const { dep, cameraId } = this.#camera
    registerCameraDependencies({ ...this.#options.preset, dependencyAssets: [dep] })
    return firstFilledText(dep.installedResourceId, dep.installedRuntimeName, cameraId)
  }

  #view(): TemplateResult {
    const { cameras } = this.#options
    const progress = i18n.t('livePresets.cameraRebindProgress', { current: this.#index + 1, total: cameras.length })
    const isUpdate = this.#asked.length < cameras.length
    const missing = isUpdate ? ` · ${i18n.t('livePresets.camerasMissing', { count: this.#missing.length })}` : ''
    return html`
      <div class="cp-dialog live-preset-calibration" tabindex="-1">
        <header class="live-preset-detail-head">
          <div>
            <p class="live-preset-detail-kicker">${progress}${missing}</p>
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
    const note = noteForCamera(this.#options.preset, camera)
    const title = cameraGuideTitle(camera, note)
    const image = note?.image
    return html`
      <div class="live-preset-reference">
        <div class="live-preset-reference-text"><strong>${title}</strong>${cameraGuideHint(camera, note)}</div>
        ${image ? imageView({ path: image, version: image, alt: title }) : cameraGuideDiagram(camera)}
      </div>
    `
  }

  #buttons(): TemplateResult {
    const running = this.#running
    const isLast = this.#index === this.#options.cameras.length - 1
    const isMoving = running.has('preview') || running.has('reset')
    const [previewText, resetText, saveText] = [
      running.has('preview') ? 'livePresets.previewingReferenceCamera' : 'livePresets.previewReferenceCamera',
      running.has('reset') ? 'livePresets.resettingCameraView' : 'livePresets.resetCameraView',
      running.has('save') ? 'livePresets.saving' : 'livePresets.saveCurrentPosition',
    ].map(key => i18n.t(key))
    const secondaryButton = (text: string, click: () => unknown, isDisabled = false) => html`
      <button class="cp-dialog-btn cancel" type="button" data-each-click ?disabled=${isDisabled} @click=${click}>${text}</button>
    `
    return html`
      <button class="cp-dialog-btn" type="button" ?disabled=${running.has('preview')}
        @click=${() => this.#preview()}>${previewText}</button>
      ${secondaryButton(resetText ?? '', () => this.#reset(), running.has('reset'))}
      ${secondaryButton(i18n.t('livePresets.previous'), () => this.#show(this.#index - 1), this.#index === 0)}
      <button class="cp-dialog-btn primary" type="button" ?disabled=${running.has('save') || isMoving}
        @click=${() => this.#save()}>${saveText}</button>
      ${secondaryButton(i18n.t('livePresets.skip'), () => this.#showNext())}
      ${secondaryButton(i18n.t('livePresets.next'), () => this.#show(this.#index + 1), isLast)}
    `
  }
}

/** Shows the introduction with the label of the save button in bold. */
function intro(): TemplateResult {
  const [before, after] = i18n.t('livePresets.cameraRebindIntro').split('{save}')
  return html`${before}<strong>${i18n.t('livePresets.saveCurrentPosition')}</strong>${after}`
}
