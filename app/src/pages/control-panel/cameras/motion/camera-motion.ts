import { waitFor } from '../../../../../../shared/async/exact-wait.ts'
import { Generation, type Run } from '../../../../../../shared/async/generation.ts'
import { SingleFlight } from '../../../../../../shared/async/single-flight.ts'
import { errorText, failure } from '../../../../../../shared/results.ts'
import { i18n } from '../../../../services/i18n.ts'
import { reasonOf } from '../../../../services/user-language.ts'
import { isTold } from '../../../../utils/message-corner.ts'
import { showSuccess, showWarning } from '../../../../utils/toast.ts'
import type { CameraRecord } from '../camera-record.ts'
import type { CameraStore } from '../camera-store.ts'
import { distance, isWithin, type ModelPlacement, restingDistance, usualPlacement } from '../placement.ts'
import { CameraExpressions } from './camera-expressions.ts'
import type { CameraStage } from './camera-stage.ts'
import { carryOut, confirmed, untilAtRest } from './model-move.ts'
import { SeenModel } from './seen-model.ts'

/** One camera, or the cameras of a folder in turn. */
interface CameraExecution {
  readonly source: 'camera' | 'folder'
  readonly targetId: string
  readonly stop: AbortSignal
}

export interface CameraOnAir {
  readonly id: string
  /** False once the model is there, while the folder goes on. */
  readonly isMoving: boolean
}

export interface MoveWords {
  /** In place of the usual one. */
  readonly failureText?: string
  /** Only a failure is told. */
  readonly silent?: boolean
}

export type StopResult =
  { readonly success: true; readonly stopped: boolean } | { readonly success: false; readonly error: string }

export interface MotionParts {
  readonly store: CameraStore
  readonly stage: CameraStage
  /** Something else runs now, or nothing. */
  readonly onChange: () => void
}

/** Between two cameras of a folder. */
const pauseMs = 100
const settling = { limitMs: 420, everyMs: 70 }
const resetSeconds = 0.3

/**
 * Moves the model to cameras, one at a time. The newest request counts: what runs is stopped, and the next move begins
 * where the model has come to rest.
 */
export class CameraMotion {
  readonly #parts: MotionParts
  readonly #model: SeenModel
  readonly #expressions: CameraExpressions
  readonly #requests = new Generation()
  readonly #stopping = new SingleFlight<StopResult>()
  #running: CameraExecution | null = null
  /** Of the newest execution, also when it is over and only its answer is awaited. */
  #newest = new AbortController()
  /** The newest request, while it waits for the model to come to rest. */
  #waiting: Run | null = null
  #camera: CameraOnAir | null = null

  constructor(parts: MotionParts) {
    this.#parts = parts
    this.#model = new SeenModel(parts.stage)
    this.#expressions = new CameraExpressions(parts.stage)
  }

  get state(): 'idle' | 'running' | 'stopping' {
    if (this.#running || this.#waiting?.current) return 'running'
    return this.#stopping.running ? 'stopping' : 'idle'
  }

  get camera(): CameraOnAir | null {
    return this.#camera
  }

  get runningFolderId(): string | null {
    return this.#running?.source === 'folder' ? this.#running.targetId : null
  }

  /** Where the model stands; null when VTube Studio does not tell. */
  look(): Promise<ModelPlacement | null> {
    return this.#model.look()
  }

  /** Settles when the model is there, or when something else has taken over. Tells the user of a failure itself. */
  async restoreCamera(cameraId: string, words: MoveWords = {}): Promise<void> {
    const { failureText = i18n.t('cp.camRestoreFailed'), silent = false } = words
    const camera = this.#parts.store.getCamera(cameraId)
    if (!camera) return
    await this.#execute('camera', cameraId, async (stop, start) => {
      try {
        const { answer } = await this.#moveTo(camera, stop, start)
        void answer.then(result => {
          if (stop.aborted) return
          if (!result.success) tellOfFailure(failureText, reasonOf(result))
          else if (!silent) showSuccess(i18n.t('cp.camRestored'), 'stage')
        })
      } catch (error) {
        if (!stop.aborted) tellOfFailure(failureText, error)
      }
    })
  }

  /** Settles when every camera of the folder has had its turn, or when something else has taken over. */
  async runFolder(folderId: string, { silent = false }: MoveWords = {}): Promise<void> {
    const { store } = this.#parts
    const folder = store.getFolder(folderId)
    if (!folder) return
    const members = store.getMembers(folderId)
    if (members.length === 0) return showWarning(i18n.t('cp.folder.empty'))
    await this.#execute('folder', folderId, async (stop, start) => {
      const areAllDone = await this.#runMembers(members, stop, start)
      const isTold = areAllDone && !stop.aborted && !silent
      if (isTold) showSuccess(i18n.t('cp.cameras.folderDone', { name: folder.name }), 'stage')
    })
  }

  async #runMembers(members: readonly string[], stop: AbortSignal, start: ModelPlacement | null): Promise<boolean> {
    let [place, areAllDone] = [start, true]
    for (const [index, cameraId] of members.entries()) {
      if (stop.aborted) break
      const camera = this.#parts.store.getCamera(cameraId)
      if (!camera) continue
      const isDone = await this.#runMember(camera, stop, place)
      areAllDone &&= isDone
      if (stop.aborted) break
      this.#show({ id: cameraId, isMoving: false })
      place = await this.#model.look()
      if (index < members.length - 1) await waitFor(pauseMs, stop)
    }
    return areAllDone
  }

  async #runMember(camera: CameraRecord, stop: AbortSignal, start: ModelPlacement | null): Promise<boolean> {
    try {
      const { answer } = await this.#moveTo(camera, stop, start)
      const result = await answer
      if (result.success || stop.aborted) return true
      throw new Error(reasonOf(result))
    } catch (error) {
      if (!stop.aborted) tellOfFailure(i18n.t('cp.cameras.memberFailed', { name: camera.name }), error)
      return false
    }
  }

  async #moveTo(camera: CameraRecord, stop: AbortSignal, start: ModelPlacement | null) {
    this.#show({ id: camera.id, isMoving: true })
    const seen = start ?? (await this.#model.look())
    const from = seen ?? this.#model.lastKnown
    if (!from) throw new Error('获取当前镜头位置失败')
    const { timeInSeconds: seconds, expressionIds: expressions } = camera
    const move = { from, isSeen: seen !== null, to: this.#placementFor(camera), seconds, expressions }
    return carryOut(move, { model: this.#model, expressions: this.#expressions }, stop)
  }

  #placementFor(camera: CameraRecord): ModelPlacement {
    const adjustments = this.#parts.store.getEffectiveBodyType(camera)
    return {
      positionX: camera.positionX + (adjustments.xOffset ?? 0),
      positionY: camera.positionY + (adjustments.yOffset ?? 0),
      rotation: camera.rotation + (adjustments.rotationOffset ?? 0),
      size: camera.size + (adjustments.sizeOffset ?? 0),
    }
  }

  /** Leaves the model where it is. Callers at the same moment share one stop. */
  stopCamera({ silent = false }: { readonly silent?: boolean } = {}): Promise<StopResult> {
    const isWaiting = this.#waiting?.current === true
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
    const place = (await this.#model.look()) ?? this.#model.lastKnown
    if (!wasRunning) return { success: true, stopped: false }
    const answer = place ? await this.#model.follow(place, 0) : failure('无法获取当前镜头位置')
    if (answer.success) {
      if (!isSilent) showSuccess(i18n.t('cp.cameras.stopped'), 'stage')
      return { success: true, stopped: true }
    }
    const error = answer.error ?? ''
    if (!isSilent) showWarning(i18n.t('cp.cameras.stopFailed', { reason: reasonOf(answer) }))
    return { success: false, error }
  }

  /** Puts the model where VTube Studio puts a new one. */
  async resetCameraView(): Promise<void> {
    const request = this.#requests.begin()
    await this.#takeOver(request)
    this.#parts.onChange()
    if (!request.current) return
    const stop = this.#newSignal()
    const moved = await this.#parts.stage.move(usualPlacement, resetSeconds)
    const answer = await confirmed(moved, { model: this.#model, to: usualPlacement, stop })
    if (stop.aborted) return
    if (answer.success) showSuccess(i18n.t('cp.cameras.resetDone'), 'stage')
    else tellOfFailure(i18n.t('cp.cameras.resetFailed'), reasonOf(answer))
  }

  /** Another model is on stage: it has not been moved to the camera, which may be called again. */
  forgetCamera(): void {
    if (this.#running?.source === 'camera') this.#running = { ...this.#running, targetId: '' }
    this.#show(null)
  }

  async #execute(
    source: CameraExecution['source'],
    targetId: string,
    work: (stop: AbortSignal, start: ModelPlacement | null) => Promise<void>,
  ): Promise<void> {
    if (this.#running?.source === source && this.#running.targetId === targetId) return
    const request = this.#requests.begin()
    const start = this.state === 'idle' ? null : await this.#takeOver(request)
    if (!request.current) return
    const stop = this.#newSignal()
    this.#running = { source, targetId, stop }
    try {
      await work(stop, start)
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

  /** Ends what runs. Gives the place where the model has come to rest, if it was on its way. */
  async #takeOver(request: Run): Promise<ModelPlacement | null> {
    this.#waiting = request
    try {
      if (!this.#running) {
        await this.#stopping.current
        return null
      }
      await this.#halt(true)
      const halted = this.#model.lastKnown
      const place = await this.#model.look()
      if (place && halted && isWithin(distance(halted, place), restingDistance)) return place
      return await untilAtRest(this.#model, settling, new AbortController().signal)
    } finally {
      if (this.#waiting === request) this.#waiting = null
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

function tellOfFailure(message: string, reason: unknown): void {
  console.warn('[CP:Cameras]', message, reason)
  // A show goes on without VTube Studio, and its cameras would say so again and again
  if (!isTold(errorText(reason))) showWarning(message)
}
