import { showApplyAuthDialog } from './apply/apply-dialog.ts'
import { buildApplyAuthDialogSpec } from './apply/apply-spec.ts'
import { isApplyAuthSuccess, normalizeLiveCompanionOutcome } from './apply/outcome.ts'
import { DouyinApplyPlatformState } from './apply/platform-state.ts'
import { normalizeEditPreset } from './apply/preset.ts'
import { normalizeStreamerIdVerifyResult } from './apply/streamer-id-check.ts'
import { ensureStreamerIdTutorialTrigger } from './apply/streamer-id-field.ts'
import { DouyinApplyVerifier } from './apply/streamer-id-verifier.ts'
import { DouyinUidImageViewer } from './guide/image-viewer.ts'
import { DouyinUidTutorial, DouyinUidTutorialAutoOpen, getDouyinUidTutorial } from './guide/uid-tutorial.ts'
import { letterForm } from './letter-form.ts'
import { isDouyinPlatform, normalizePlatformOptionValue } from './platforms.ts'
import type { LetterPreset } from './records.ts'

/** The form for letters, as other pages and the browser console reach it. */
export const DouyinApplyVerification = Object.freeze({
  ...letterForm,
  isDouyinPlatform,
  normalizePlatformOptionValue,
  normalizeResult: normalizeStreamerIdVerifyResult,
  normalizePreset: normalizeEditPreset,
  isApplyAuthSuccess,
  normalizeLiveCompanionOutcome,
  buildDialogSpec: buildApplyAuthDialogSpec,
  Verifier: DouyinApplyVerifier,
  PlatformState: DouyinApplyPlatformState,
  UidTutorial: DouyinUidTutorial,
  UidImageViewer: DouyinUidImageViewer,
  UidTutorialAutoOpen: DouyinUidTutorialAutoOpen,
  getUidTutorial: getDouyinUidTutorial,
  ensureTutorialTrigger: ensureStreamerIdTutorialTrigger,
  showApplyAuthDialog,
})

export function showEditAuthDialog(preset: LetterPreset) {
  return showApplyAuthDialog({ preset })
}

Object.assign(globalThis, { DouyinApplyVerification, showApplyAuthDialog, showEditAuthDialog })
