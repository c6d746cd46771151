/*
 * Gathers functions, classes and constants of the letters page from their modules and puts them on
 * the global object under fixed names. This happens once, as a side effect of loading the module,
 * which exports nothing, so it has to be imported for its effect. Two frozen objects group the
 * names for records and for the application form, and the rest are published one by one.
 */
import { showApplyAuthDialog } from './apply/apply-dialog.ts'
import { buildApplyAuthDialogSpec } from './apply/apply-spec.ts'
import { isApplyAuthSuccess, normalizeLiveCompanionOutcome } from './apply/outcome.ts'
import { DouyinApplyPlatformState } from './apply/platform-state.ts'
import { normalizeEditPreset } from './apply/preset.ts'
import { normalizeStreamerIdVerifyResult } from './apply/streamer-id-check.ts'
import { ensureStreamerIdTutorialTrigger } from './apply/streamer-id-field.ts'
import { DouyinApplyVerifier } from './apply/streamer-id-verifier.ts'
import { downloadSingleAuth } from './download/download-letter.ts'
import { showDownloadAuthDialog } from './download/find-letter.ts'
import { DouyinUidImageViewer } from './guide/image-viewer.ts'
import { DouyinUidTutorial, DouyinUidTutorialAutoOpen, getDouyinUidTutorial } from './guide/uid-tutorial.ts'
import { DOUYIN_TUTORIAL_URL } from './guides.ts'
import { letterForm } from './letter-form.ts'
import {
  buildRecordPreset,
  isLiveCompanionAuthorized,
  type LetterPreset,
  recordPresetAttributes,
} from './letter-records.ts'
import { DouyinPage, douyinPage } from './letters-page.ts'
import { isDouyinPlatform, normalizePlatformOptionValue } from './platforms.ts'

/**
 * Both intents come from the form's own constants, so the object below can't drift away from the
 * values that the dialog knows.
 */
const { LIVE_COMPANION, REBIND } = letterForm.APPLY_DIALOG_INTENT

/**
 * The view of the records writes the same actions, labels and button class as literals in its
 * templates and doesn't read them from here. Change a text in both places, or the published name
 * no longer matches the page.
 */
const DouyinRecords = Object.freeze({
  LIVE_COMPANION_AUTHORIZED_STATE: 'authorized',
  LIVE_COMPANION_AUTHORIZED_LABEL: '直播伴侣已授权',
  LIVE_COMPANION_OPEN_LABEL: '开通直播伴侣',
  LIVE_COMPANION_OPEN_ACTION: 'open-live-companion',
  LIVE_COMPANION_OPEN_CLASS: 'btn-open-live-companion',
  LIVE_COMPANION_DIALOG_INTENT: LIVE_COMPANION,
  LIVE_COMPANION_REBIND_ACTION: 'rebind-streamer',
  LIVE_COMPANION_REBIND_INTENT: REBIND,
  isLiveCompanionAuthorized,
  buildRecordPreset,
  recordPresetAttributes,
})

/**
 * Offers the form's constants twice: under their own names through the spread, and under shorter
 * ones below it. DEBOUNCE_MS and STREAMER_ID_VERIFY_DEBOUNCE_MS, for instance, hold the same
 * value. The spread must stay first, since a later member replaces an earlier one of the same
 * name. The freeze covers only this object's own members, not objects inside it such as MODE or
 * INTENT.
 */
const DouyinApplyVerification = Object.freeze({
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

/** Publishes these names for the browser console and for other programs. The launcher's own code uses imports. */
Object.assign(globalThis, {
  DOUYIN_TUTORIAL_URL,
  DouyinApplyVerification,
  DouyinPage,
  DouyinRecords,
  douyinPage,
  downloadSingleAuth,
  showApplyAuthDialog,
  showDownloadAuthDialog,
  // Editing uses the same dialog as applying, and only the preset tells them apart. The wrapper
  // lets callers pass the letter itself instead of an options object.
  showEditAuthDialog: (preset: LetterPreset) => showApplyAuthDialog({ preset }),
})
