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
  DEBOUNCE_MS: letterForm.STREAMER_ID_VERIFY_DEBOUNCE_MS,
  FIELD_NAME: letterForm.STREAMER_ID_FIELD_NAME,
  DEFAULT_PLATFORM: letterForm.DEFAULT_APPLY_PLATFORM,
  MODE: letterForm.APPLY_DIALOG_MODE,
  INTENT: letterForm.APPLY_DIALOG_INTENT,
  APPLY_TITLE: letterForm.APPLY_DIALOG_TITLE,
  APPLY_MESSAGE: letterForm.APPLY_DIALOG_MESSAGE,
  APPLY_CONFIRM_TEXT: letterForm.APPLY_DIALOG_CONFIRM_TEXT,
  EDIT_TITLE: letterForm.EDIT_DIALOG_TITLE,
  EDIT_CONFIRM_TEXT: letterForm.EDIT_DIALOG_CONFIRM_TEXT,
  LIVE_COMPANION_TITLE: letterForm.LIVE_COMPANION_DIALOG_TITLE,
  LIVE_COMPANION_CONFIRM_TEXT: letterForm.LIVE_COMPANION_DIALOG_CONFIRM_TEXT,
  REBIND_TITLE: letterForm.REBIND_DIALOG_TITLE,
  REBIND_MESSAGE: letterForm.REBIND_DIALOG_MESSAGE,
  REBIND_CONFIRM_TEXT: letterForm.REBIND_DIALOG_CONFIRM_TEXT,
  HELP_HINT_TEXT: letterForm.STREAMER_ID_HELP_HINT_TEXT,
  TRIGGER_TEXT: letterForm.STREAMER_ID_TRIGGER_TEXT,
  HELP_CLASS: letterForm.STREAMER_ID_HELP_CLASS,
  HELP_HINT_CLASS: letterForm.STREAMER_ID_HELP_HINT_CLASS,
  TRIGGER_CLASS: letterForm.STREAMER_ID_TRIGGER_CLASS,
  UID_TUTORIAL_IMAGE_URL: letterForm.DOUYIN_UID_TUTORIAL_IMAGE_URL,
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
