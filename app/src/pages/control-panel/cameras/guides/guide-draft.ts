import { isRecord, textOf, type UnknownRecord } from '../../../../../../shared/records.ts'
import type { CameraRecord, TextsByLanguage } from '../camera-record.ts'
import type { CameraPatch } from '../camera-store.ts'
import { type GuidePose, isCustomised, normalizedPose, ownPose, usualPose } from './guide-pose.ts'
import { type CameraGuideEntry, OfficialCameraGuides } from './official-guides.ts'

/** What a creator says of a camera to those who will match it with their own model. */
export interface GuideDraft {
  /** Of an official framing; empty for one of his own. */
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

/** An official framing whose figure was moved is edited as one of the creator's own. */
export function draftOf(camera: CameraRecord): GuideDraft {
  const { cameraGuide } = camera
  const guide = OfficialCameraGuides.resolve(camera)
  const nameI18n = textsIn(camera.nameI18n) ?? textsIn(cameraGuide?.nameI18n) ?? {}
  const hintI18n = textsIn(camera.bindingHintI18n) ?? textsIn(cameraGuide?.hintI18n) ?? {}
  return {
    officialGuideKey: isCustomised(cameraGuide?.pose, guide) ? '' : officialKeyOf(guide),
    i18n: { nameI18n: { ...nameI18n, 'zh-CN': nameI18n['zh-CN'] || camera.name }, hintI18n },
    guidePose: normalizedPose(cameraGuide?.pose, usualPose(guide)),
  }
}

/** Cameras from elsewhere may name a framing that does not exist here. */
function officialKeyOf(guide: CameraGuideEntry | null): string {
  return guide && Object.hasOwn(OfficialCameraGuides.all, guide.key) ? guide.key : ''
}

function textsIn(value: unknown): TextsByLanguage | null {
  return isRecord(value) ? value : null
}

/** Another framing, with its own place of the figure. It names only what the creator has not named himself. */
export function withGuide(draft: GuideDraft, officialGuideKey: string): GuideDraft {
  const guide = guideOf({ officialGuideKey })
  const { nameI18n, hintI18n } = draft.i18n
  return {
    officialGuideKey,
    i18n: guide
      ? { nameI18n: filled(nameI18n, guide.nameI18n), hintI18n: filled(hintI18n, guide.hintI18n) }
      : draft.i18n,
    guidePose: usualPose(guide),
  }
}

/** A Chinese name that only repeats the camera's own goes along with it. */
export function withCameraName(draft: GuideDraft, before: string, name: string): GuideDraft {
  const { nameI18n } = draft.i18n
  if (before === '' || nameI18n['zh-CN'] !== before) return draft
  return { ...draft, i18n: { ...draft.i18n, nameI18n: { ...nameI18n, 'zh-CN': name } } }
}

function filled(texts: TextsByLanguage, others: TextsByLanguage): TextsByLanguage {
  const isOwn = ([, text]: readonly [string, unknown]) => textOf(text).trim() !== '' && !officialTexts.has(text)
  return { ...others, ...Object.fromEntries(Object.entries(texts).filter(isOwn)) }
}

/** What an earlier framing has filled in. */
const officialTexts = new Set<unknown>(
  Object.values(OfficialCameraGuides.all).flatMap(({ nameI18n, hintI18n }) => [
    ...Object.values(nameI18n),
    ...Object.values(hintI18n),
  ]),
)

/** Without spaces around them, and without those that say nothing. */
function written(texts: TextsByLanguage): TextsByLanguage {
  const trimmed = Object.entries(texts).map(([language, text]) => [language, textOf(text).trim()])
  return Object.fromEntries(trimmed.filter(([, text]) => text !== ''))
}

/** As the creator leaves the dialog. Without a Chinese name the camera's own one is used. */
export function finished(draft: GuideDraft, cameraName: string): GuideDraft {
  const { nameI18n, hintI18n } = draft.i18n
  const names = written({ ...nameI18n, 'zh-CN': textOf(nameI18n['zh-CN']).trim() || cameraName })
  return { ...draft, i18n: { nameI18n: names, hintI18n: written(hintI18n) } }
}

/** What the camera stores of it, for the package and for those who install it. */
export function guidePatch(draft: Partial<GuideDraft>, camera?: Pick<CameraRecord, 'source' | 'meta'>): CameraPatch {
  const { officialGuideKey = '', i18n = blankDraft.i18n, guidePose } = draft
  const guide = guideOf({ officialGuideKey })
  const pose = guidePose && normalizedPose(guidePose, usualPose(guide))
  const isTemplate = [camera?.source, camera?.meta?.source].includes('official_camera_template')
  return {
    // Hints that the creator has emptied must not stay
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
