import { waitFor } from '../../../../../../shared/async/exact-wait.ts'
import { Generation, type Run } from '../../../../../../shared/async/generation.ts'
import { SingleFlight } from '../../../../../../shared/async/single-flight.ts'
import { errorText, failure } from '../../../../../../shared/results.ts'
import { i18n } from '../../../../services/i18n.ts'
import { reasonOf } from '../../../../services/user-language.ts'
import { isSuppressed } from '../../../../utils/message-corner.ts'
import { showSuccess, showWarning } from '../../../../utils/toast.ts'
import type { CameraRecord } from '../camera-record.ts'
import type { CameraStore } from '../camera-store.ts'
import { defaultPlacement, distance, isWithin, type ModelPlacement, restingDistance } from '../placement.ts'
import { CameraExpressions } from './camera-expressions.ts'
import type { CameraStage } from './camera-stage.ts'
import { confirmed, type ModelMove, moveModel, untilAtRest } from './model-move.ts'
import { TrackedModel } from './tracked-model.ts'

/** One run of a camera, or of all cameras in a folder. */
interface CameraExecution extends Pick<ModelMove, 'staysOn'> {
  readonly source: 'camera' | 'folder'
  readonly targetId: string
  readonly stop: AbortSignal
}

export interface CameraOnAir {
  readonly id: string
  /** False after the model has arrived, while the other cameras of the folder still follow. */
  readonly isMoving: boolean
}

export interface MoveOptions extends Pick<ModelMove, 'staysOn'> {
  /** Replaces the default message for a failure. */
  readonly failureText?: string
  /** Shows a message only for a failure. */
  readonly silent?: boolean
}

export type StopResult =
  { readonly success: true; readonly stopped: boolean } | { readonly success: false; readonly error: string }

export interface MotionParts {
  readonly store: CameraStore
  readonly stage: CameraStage
  /** Called when a move starts or ends. */
  readonly onChange: () => void
}

/** Pause between two cameras of a folder. */
const pauseMs = 100
const settling = { limitMs: 420, everyMs: 70 }
const resetSeconds = 0.3

/** Moves the model to cameras, one at a time. A new request first stops the current move. */
export class CameraMotion {
  readonly #parts: MotionParts
  readonly #model: TrackedModel
  readonly #expressions: CameraExpressions
  readonly #requests = new Generation()
  readonly #stopping = new SingleFlight<StopResult>()
  #running: CameraExecution | null = null
  /** Aborts the newest move. Kept after the move, while VTube Studio's answer is still awaited. */
  #newest = new AbortController()
  /** The newest request, while it waits for the model to stop. */
  #pendingRequest: Run | null = null
  #camera: CameraOnAir | null = null

  constructor(parts: MotionParts) {
    this.#parts = parts
    this.#model = new TrackedModel(parts.stage)
    this.#expressions = new CameraExpressions(parts.stage)
  }

  get state(): 'idle' | 'running' | 'stopping' {
    if (this.#running || this.#pendingRequest?.current) return 'running'
    return this.#stopping.running ? 'stopping' : 'idle'
  }

  get camera(): CameraOnAir | null {
    return this.#camera
  }

  get runningFolderId(): string | null {
    return this.#running?.source === 'folder' ? this.#running.targetId : null
  }

  /** Returns the model's position. Null when VTube Studio doesn't answer. */
  look(): Promise<ModelPlacement | null> {
    return this.#model.look()
  }

  /** Resolves when the model has arrived or another request has replaced this one. Shows a message if it fails. */
  async restoreCamera(cameraId: string, options: MoveOptions = {}): Promise<void> {
    const { failureText = i18n.t('cp.camRestoreFailed'), silent = false, staysOn } = options
    const camera = this.#parts.store.getCamera(cameraId)
    if (!camera) return
    await this.#execute({ source: 'camera', targetId: cameraId, staysOn }, async (execution, start) => {
      const { stop } = execution
      try {
        const { answer } = await this.#moveTo(camera, execution, start)
        void answer.then(result => {
          if (stop.aborted) return
          if (!result.success) showFailure(failureText, reasonOf(result))
          else if (!silent) showSuccess(i18n.t('cp.camRestored'), 'stage')
        })
      } catch (error) {
        if (!stop.aborted) showFailure(failureText, error)
      }
    })
  }

  /** Resolves after all cameras of the folder, or when another request has replaced this one. */
  async runFolder(folderId: string, { silent = false, staysOn }: MoveOptions = {}): Promise<void> {
    const { store } = this.#parts
    const folder = store.getFolder(folderId)
    if (!folder) return
    const members = store.getMembers(folderId)
    if (members.length === 0) return showWarning(i18n.t('cp.folder.empty'))
    await this.#execute({ source: 'folder', targetId: folderId, staysOn }, async (execution, start) => {
      const areAllDone = await this.#runMembers(members, execution, start)
      const showsSuccess = areAllDone && !execution.stop.aborted && !silent
      if (showsSuccess) showSuccess(i18n.t('cp.cameras.folderDone', { name: folder.name }), 'stage')
    })
  }

  async #runMembers(
    members: readonly string[],
    execution: CameraExecution,
    start: ModelPlacement | null,
  ): Promise<boolean> {
    const { stop } = execution
    let [placement, areAllDone] = [start, true]
    for (const [index, cameraId] of members.entries()) {
      if (stop.aborted) break
      const camera = this.#parts.store.getCamera(cameraId)
      if (!camera) continue
      const isDone = await this.#runMember(camera, execution, placement)
      areAllDone &&= isDone
      if (stop.aborted) break
      this.#show({ id: cameraId, isMoving: false })
      placement = await this.#model.look()
      if (index < members.length - 1) await waitFor(pauseMs, stop)
    }
    return areAllDone
  }

  async #runMember(camera: CameraRecord, execution: CameraExecution, start: ModelPlacement | null): Promise<boolean> {
    try {
      const { answer } = await this.#moveTo(camera, execution, start)
      const result = await answer
      if (result.success || execution.stop.aborted) return true
      throw new Error(reasonOf(result))
    } catch (error) {
      if (!execution.stop.aborted) showFailure(i18n.t('cp.cameras.memberFailed', { name: camera.name }), error)
      return false
    }
  }

  async #moveTo(camera: CameraRecord, { stop, staysOn }: CameraExecution, start: ModelPlacement | null) {
    this.#show({ id: camera.id, isMoving: true })
    const seen = start ?? (await this.#model.look())
    const from = seen ?? this.#model.lastKnown
    if (!from) throw new Error('获取当前镜头位置失败')
    const { timeInSeconds: seconds, expressionIds: expressions } = camera
    const to = this.#parts.store.placementFor(camera)
    const move = { from, isSeen: seen !== null, to, seconds, expressions, staysOn }
    return moveModel(move, { model: this.#model, expressions: this.#expressions }, stop)
  }

  /** Stops the model where it is. Simultaneous calls share one stop. */
  stopCamera({ silent = false }: { readonly silent?: boolean } = {}): Promise<StopResult> {
    const isWaiting = this.#pendingRequest?.current === true
    this.#requests.cancel()
    return this.#halt(silent, isWaiting)
  }

  #halt(isSilent: boolean, isWaiting = false): Promise<StopResult> {
    const running = this.#clear()
    this.#newest.abort()
    const wasRunning = running !== null || isWaiting
    const halting = this.#stopping.run(() => this.#freeze(wasRunning, isSilent))
    this.#parts.onChange()
    void halting.then(() => this.#parts.onChange())
    return halting
  }

  async #freeze(wasRunning: boolean, isSilent: boolean): Promise<StopResult> {
    const placement = (await this.#model.look()) ?? this.#model.lastKnown
    if (!wasRunning) return { success: true, stopped: false }
    const answer = placement ? await this.#model.follow(placement, 0) : failure(i18n.t('cp.cameras.positionUnknown'))
    if (answer.success) {
      if (!isSilent) showSuccess(i18n.t('cp.cameras.stopped'), 'stage')
      return { success: true, stopped: true }
    }
    const error = answer.error ?? ''
    if (!isSilent) showWarning(i18n.t('cp.cameras.stopFailed', { reason: reasonOf(answer) }))
    return { success: false, error }
  }

  /** Moves the model to VTube Studio's default position. */
  async resetCameraView(): Promise<void> {
    const request = this.#requests.begin()
    await this.#stopCurrentMove(request)
    this.#parts.onChange()
    if (!request.current) return
    const stop = this.#newSignal()
    const moved = await this.#parts.stage.move(defaultPlacement, resetSeconds)
    const answer = await confirmed(moved, { model: this.#model, to: defaultPlacement, stop })
    if (stop.aborted) return
    if (answer.success) showSuccess(i18n.t('cp.cameras.resetDone'), 'stage')
    else showFailure(i18n.t('cp.cameras.resetFailed'), reasonOf(answer))
  }

  /** Call this when another model was loaded: no camera is active any more, and the last one can be used again. */
  forgetCamera(): void {
    if (this.#running?.source === 'camera') this.#running = { ...this.#running, targetId: '' }
    this.#show(null)
  }

  async #execute(
    wanted: Omit<CameraExecution, 'stop'>,
    work: (execution: CameraExecution, start: ModelPlacement | null) => Promise<void>,
  ): Promise<void> {
    const { source, targetId } = wanted
    if (this.#running?.source === source && this.#running.targetId === targetId) return
    const request = this.#requests.begin()
    const start = this.state === 'idle' ? null : await this.#stopCurrentMove(request)
    if (!request.current) return
    const stop = this.#newSignal()
    const execution = { ...wanted, stop }
    this.#running = execution
    try {
      await work(execution, start)
    } finally {
      if (this.#running?.stop === stop) this.#clear()
      this.#parts.onChange()
    }
  }

  #newSignal(): AbortSignal {
    this.#newest.abort()
    this.#newest = new AbortController()
    return this.#newest.signal
  }

  /** Stops the current move. Returns the position where the model has stopped, or null if it wasn't moving. */
  async #stopCurrentMove(request: Run): Promise<ModelPlacement | null> {
    this.#pendingRequest = request
    try {
      if (!this.#running) {
        await this.#stopping.current
        return null
      }
      await this.#halt(true)
      const halted = this.#model.lastKnown
      const placement = await this.#model.look()
      if (placement && halted && isWithin(distance(halted, placement), restingDistance)) return placement
      return await untilAtRest(this.#model, settling, new AbortController().signal)
    } finally {
      if (this.#pendingRequest === request) this.#pendingRequest = null
    }
  }

  #clear(): CameraExecution | null {
    const running = this.#running
    this.#running = null
    this.#camera = null
    return running
  }

  #show(camera: CameraOnAir | null): void {
    this.#camera = camera
    this.#parts.onChange()
  }
}

function showFailure(message: string, reason: unknown): void {
  console.warn('[CP:Cameras]', message, reason)
  // During a show without VTube Studio, each camera would show the same message again
  if (!isSuppressed(errorText(reason))) showWarning(message)
}
