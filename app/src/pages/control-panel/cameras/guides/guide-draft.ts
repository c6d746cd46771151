import { isRecord, textOf, type UnknownRecord } from '../../../../../../shared/records.ts'
import type { CameraRecord, TextsByLanguage } from '../camera-record.ts'
import type { CameraPatch } from '../camera-store.ts'
import { defaultPose, type GuidePose, isCustomised, normalizedPose, ownPose } from './guide-pose.ts'
import { type CameraGuideEntry, OfficialCameraGuides } from './official-guides.ts'

/** A creator's instructions for the users of a package, who match a camera with their own model. */
export interface GuideDraft {
  /** Key of an official framing. Empty for a creator's own framing. */
  readonly officialGuideKey: string
  readonly i18n: { readonly nameI18n: TextsByLanguage; readonly hintI18n: TextsByLanguage }
  readonly guidePose: GuidePose
}

export const blankDraft: GuideDraft = {
  officialGuideKey: '',
  i18n: { nameI18n: {}, hintI18n: {} },
  guidePose: ownPose,
}

export function guideOf({ officialGuideKey }: Pick<GuideDraft, 'officialGuideKey'>): CameraGuideEntry | null {
  return OfficialCameraGuides.resolve({ officialCameraKey: officialGuideKey })
}

/** Makes a draft from a saved camera. An official framing whose figure was moved becomes the creator's own framing. */
export function draftOf(camera: CameraRecord): GuideDraft {
  const { cameraGuide } = camera
  const guide = OfficialCameraGuides.resolve(camera)
  const nameI18n = textsIn(camera.nameI18n) ?? textsIn(cameraGuide?.nameI18n) ?? {}
  const hintI18n = textsIn(camera.bindingHintI18n) ?? textsIn(cameraGuide?.hintI18n) ?? {}
  return {
    officialGuideKey: isCustomised(cameraGuide?.pose, guide) ? '' : officialKeyOf(guide),
    i18n: { nameI18n: { ...nameI18n, 'zh-CN': nameI18n['zh-CN'] || camera.name }, hintI18n },
    guidePose: normalizedPose(cameraGuide?.pose, defaultPose(guide)),
  }
}

/** Returns an empty text for an imported camera whose framing does not exist here. */
function officialKeyOf(guide: CameraGuideEntry | null): string {
  return guide && Object.hasOwn(OfficialCameraGuides.all, guide.key) ? guide.key : ''
}

function textsIn(value: unknown): TextsByLanguage | null {
  return isRecord(value) ? value : null
}

/** Changes the framing and resets the figure's position. Texts that the creator has written are kept. */
export function withGuide(draft: GuideDraft, officialGuideKey: string): GuideDraft {
  const guide = guideOf({ officialGuideKey })
  const { nameI18n, hintI18n } = draft.i18n
  return {
    officialGuideKey,
    i18n: guide
      ? { nameI18n: filled(nameI18n, guide.nameI18n), hintI18n: filled(hintI18n, guide.hintI18n) }
      : draft.i18n,
    guidePose: defaultPose(guide),
  }
}

/** Changes the Chinese name together with the camera's name, if both were the same. */
export function withCameraName(draft: GuideDraft, before: string, name: string): GuideDraft {
  const { nameI18n } = draft.i18n
  if (before === '' || nameI18n['zh-CN'] !== before) return draft
  return { ...draft, i18n: { ...draft.i18n, nameI18n: { ...nameI18n, 'zh-CN': name } } }
}

function filled(texts: TextsByLanguage, others: TextsByLanguage): TextsByLanguage {
  const isOwn = ([, text]: readonly [string, unknown]) => textOf(text).trim() !== '' && !officialTexts.has(text)
  return { ...others, ...Object.fromEntries(Object.entries(texts).filter(isOwn)) }
}

/** Texts that come from an official framing, not from the creator. */
const officialTexts = new Set<unknown>(
  Object.values(OfficialCameraGuides.all).flatMap(({ nameI18n, hintI18n }) => [
    ...Object.values(nameI18n),
    ...Object.values(hintI18n),
  ]),
)

/** Trims the texts and removes the empty ones. */
function written(texts: TextsByLanguage): TextsByLanguage {
  const trimmed = Object.entries(texts).map(([language, text]) => [language, textOf(text).trim()])
  return Object.fromEntries(trimmed.filter(([, text]) => text !== ''))
}

/** Completes the draft when the creator closes the dialog. Without a Chinese name, the camera's own name is used. */
export function finished(draft: GuideDraft, cameraName: string): GuideDraft {
  const { nameI18n, hintI18n } = draft.i18n
  const names = written({ ...nameI18n, 'zh-CN': textOf(nameI18n['zh-CN']).trim() || cameraName })
  return { ...draft, i18n: { nameI18n: names, hintI18n: written(hintI18n) } }
}

/** Returns the members of the camera record that store the draft. */
export function guidePatch(draft: Partial<GuideDraft>, camera?: Pick<CameraRecord, 'source' | 'meta'>): CameraPatch {
  const { officialGuideKey = '', i18n = blankDraft.i18n, guidePose } = draft
  const guide = guideOf({ officialGuideKey })
  const pose = guidePose && normalizedPose(guidePose, defaultPose(guide))
  const isTemplate = [camera?.source, camera?.meta?.source].includes('official_camera_template')
  return {
    // An empty record deletes the earlier hints
    ...(camera ? { bindingHintI18n: {} } : {}),
    ...(guide ? officialPatch(guide, i18n, pose) : ownPatch(i18n, pose)),
    ...(isTemplate ? { source: '' } : {}),
  }
}

function officialPatch(guide: CameraGuideEntry, i18n: GuideDraft['i18n'], pose: GuidePose | undefined): CameraPatch {
  const { nameI18n, hintI18n } = i18n
  const { key, safeKey, layout } = guide
  const namesExplicit = isFilled(nameI18n)
  return {
    meta: { officialCameraKey: key, cameraGuideNamesExplicit: namesExplicit },
    nameI18n,
    bindingHintI18n: hintI18n,
    cameraGuide: { key, safeKey, layout, ...(pose ? { pose } : {}), nameI18n, namesExplicit, hintI18n },
  }
}

function ownPatch({ nameI18n, hintI18n }: GuideDraft['i18n'], pose: GuidePose | undefined): CameraPatch {
  const names = isFilled(nameI18n) ? { nameI18n } : {}
  const hints = isFilled(hintI18n) ? { hintI18n } : {}
  const guide: UnknownRecord = { layout: 'custom', pose, ...names, ...hints }
  if (isFilled(nameI18n)) guide.namesExplicit = true
  return {
    meta: { cameraGuideNamesExplicit: isFilled(nameI18n) },
    ...names,
    ...(isFilled(hintI18n) ? { bindingHintI18n: hintI18n } : {}),
    ...(pose ? { cameraGuide: guide } : {}),
  }
}

function isFilled(texts: TextsByLanguage): boolean {
  return Object.keys(texts).length > 0
}
