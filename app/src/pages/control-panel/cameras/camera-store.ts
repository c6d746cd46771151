import { recordsIn } from '../../../../../shared/records.ts'
import type { CamerasState } from '../../../services/cp-state.ts'
import { cpStateStore } from '../../../services/cp-state-store.ts'
import { CPFolderStore, type Folder, type NewFolder } from '../folder-store.ts'
import { adjustmentsOf, type BodyTypeAdjustments, fromYouth, hasAdjustments, toYouth } from './body-types.ts'
import { type CameraRecord, newCameraId, normalizedCamera } from './camera-record.ts'
import type { ModelPlacement } from './placement.ts'

export const CAMERA_FOLDER_KEY = 'cameras'

interface StoredCameras extends CamerasState {
  /** Other modules may append a record and call `_save`. */
  cameras: CameraRecord[]
  globalBodyType: BodyTypeAdjustments | null
}

/** Members that `updateCamera` may replace. */
const changeable = [
  'name',
  'positionX',
  'positionY',
  'rotation',
  'size',
  'expressionIds',
  'timeInSeconds',
  'bodyTypeAdjustments',
  'source',
  'meta',
  'nameI18n',
  'bindingHintI18n',
  'cameraGuide',
] as const satisfies readonly (keyof CameraRecord)[]

export type CameraPatch = Partial<Pick<CameraRecord, (typeof changeable)[number]>>

export type CameraChange =
  { readonly success: true; readonly camera: CameraRecord } | { readonly success: false; readonly reason: 'not_found' }

/** The user's cameras. Their tab, workflows, live presets and bundles all use this store. */
export class CameraStore {
  readonly state: StoredCameras
  readonly _folderStore = new CPFolderStore(CAMERA_FOLDER_KEY)

  constructor() {
    const { cameras, globalBodyType, ...others } = cpStateStore.getCamerasState()
    this.state = {
      ...others,
      cameras: recordsIn(cameras).map(normalizedCamera),
      globalBodyType: adjustmentsOf(globalBodyType),
    }
  }

  /** The newest first. */
  getCameras(): CameraRecord[] {
    // Keep the same objects, so that changes made to them are not lost
    for (const camera of this.state.cameras) Object.assign(camera, normalizedCamera(camera))
    return [...this.state.cameras].sort((one, other) => other.createdAt - one.createdAt)
  }

  /** Returns the stored record, not a copy. */
  getCamera(id: string): CameraRecord | null {
    return this.state.cameras.find(camera => camera.id === id) ?? null
  }

  createCamera(data: object): { readonly success: true; readonly camera: CameraRecord } {
    const name = 'name' in data && data.name ? data.name : '新镜头'
    return { success: true, camera: this.add({ ...data, name, id: newCameraId(), createdAt: Date.now() }) }
  }

  /** Adds a camera that already has an id, such as an imported one. */
  add(data: object): CameraRecord {
    const camera = normalizedCamera(data)
    this.state.cameras.push(camera)
    this._save()
    return camera
  }

  /** Members that are missing in `patch` stay unchanged. */
  updateCamera(id: string, patch: CameraPatch): CameraChange {
    const camera = this.getCamera(id)
    if (!camera) return { success: false, reason: 'not_found' }
    const given = changeable.filter(member => patch[member] !== undefined).map(member => [member, patch[member]])
    Object.assign(camera, normalizedCamera({ ...camera, ...Object.fromEntries(given) }))
    this._save()
    return { success: true, camera }
  }

  /** Deletes a camera and removes it from its folders. */
  deleteCamera(id: string): boolean {
    const { cameras } = this.state
    this.state.cameras = cameras.filter(camera => camera.id !== id)
    for (const folder of this.getFolders()) {
      if (this.getMembers(folder.id).includes(id)) this.removeFromFolder(folder.id, id)
    }
    this._save()
    return this.state.cameras.length < cameras.length
  }

  getGlobalBodyType(): BodyTypeAdjustments | null {
    return this.state.globalBodyType
  }

  setGlobalBodyType(adjustments: BodyTypeAdjustments | null): void {
    this.state.globalBodyType = adjustments ?? null
    this._save()
  }

  /** Returns the camera's own adjustments, or else the global ones. They are never added up. */
  getEffectiveBodyType({ bodyTypeAdjustments }: Pick<CameraRecord, 'bodyTypeAdjustments'>): BodyTypeAdjustments {
    return hasAdjustments(bodyTypeAdjustments) ? bodyTypeAdjustments : (this.state.globalBodyType ?? {})
  }

  /** Returns where the camera puts the model, whose build may differ from the one that cameras are stored for. */
  placementFor(camera: CameraRecord): ModelPlacement {
    return fromYouth(camera, this.getEffectiveBodyType(camera))
  }

  /** Returns what to store so that the camera puts the model at `placement`. */
  storedPlacement(placement: ModelPlacement, camera: Pick<CameraRecord, 'bodyTypeAdjustments'>): ModelPlacement {
    return toYouth(placement, this.getEffectiveBodyType(camera))
  }

  _normalizeCamera(data: object): CameraRecord {
    return normalizedCamera(data)
  }

  _save(): void {
    cpStateStore.setCamerasState(this.state)
  }

  getFolders(): Folder[] {
    return this._folderStore.getFolders()
  }

  getFolder(folderId: string): Folder | null {
    return this._folderStore.getFolder(CAMERA_FOLDER_KEY, folderId)
  }

  createFolder(name: string): ReturnType<CPFolderStore['createFolder']> {
    return this._folderStore.createFolder(CAMERA_FOLDER_KEY, name)
  }

  addFolder(folder: NewFolder): Folder {
    return this._folderStore.addFolder(CAMERA_FOLDER_KEY, folder)
  }

  renameFolder(folderId: string, name: string): ReturnType<CPFolderStore['renameFolder']> {
    return this._folderStore.renameFolder(CAMERA_FOLDER_KEY, folderId, name)
  }

  /** Deletes the folder but keeps its cameras. */
  deleteFolder(folderId: string): boolean {
    return this._folderStore.deleteFolder(CAMERA_FOLDER_KEY, folderId)
  }

  toggleTrigger(folderId: string): boolean | null {
    return this._folderStore.toggleTrigger(CAMERA_FOLDER_KEY, folderId)
  }

  /** Returns camera ids in the order in which they run. Some of the cameras may have been deleted. */
  getMembers(folderId: string): string[] {
    return this._folderStore.getMembers(CAMERA_FOLDER_KEY, folderId)
  }

  getFolderCount(folderId: string): number {
    return this.getMembers(folderId).length
  }

  addToFolder(folderId: string, cameraId: string): void {
    this._folderStore.addMember(CAMERA_FOLDER_KEY, folderId, cameraId)
  }

  removeFromFolder(folderId: string, cameraId: string): void {
    this._folderStore.removeMember(CAMERA_FOLDER_KEY, folderId, cameraId)
  }

  setMembers(folderId: string, cameraIds: readonly string[]): void {
    this._folderStore.setMembers(CAMERA_FOLDER_KEY, folderId, cameraIds)
  }

  moveFolder(folderId: string, targetId: string): boolean {
    return this._folderStore.moveFolder(CAMERA_FOLDER_KEY, folderId, targetId)
  }
}

export const cameraStoreInstance = new CameraStore()
