/*
 * Keeps the progress of a filing as one read-only record with a step for each stage, and corrects
 * that record from what the page reports. Login is worked out anew from the page, while upload,
 * commitment and submit can only fall back to pending here. Records are copied rather than
 * changed, which lets the starting record share one pending object.
 */
import type { ReportPageState } from '../../../../shared/filing.ts'

export const STEP_ORDER = ['images', 'login', 'upload', 'commitment', 'submit'] as const
export type StepId = (typeof STEP_ORDER)[number]

export interface Step {
  readonly status: 'pending' | 'active' | 'done' | 'failed'
  readonly detail: string
}

export type Steps = Readonly<Record<StepId, Step>>

const pending: Step = { status: 'pending', detail: '' }

export const noSteps: Steps = {
  images: pending,
  login: pending,
  upload: pending,
  commitment: pending,
  submit: pending,
}

/** Updates the steps to what the page shows. Steps that a reload or a sign-out has undone are pending again. */
export function stepsOnPage(steps: Steps, images: number, page: ReportPageState): Steps {
  const isSignedIn = page.loggedIn && !page.loginModalVisible
  const login: Step = isSignedIn
    ? { status: 'done', detail: '已登录' }
    : { status: 'active', detail: '请在下方页面扫码登录' }
  const isKnown = page.pageReady || (page.onListPage && page.submitted === false)
  // Until the page is known, its image count and checkbox are ignored, and a login that is done
  // isn't taken back.
  if (!isKnown) return isSignedIn || steps.login.status !== 'done' ? { ...steps, login } : steps
  // Also true while the upload isn't done, as there is nothing to undo. With 3 images and a done
  // upload, a page showing 2 resets this step and the later ones.
  const isUploaded = steps.upload.status !== 'done' || page.uploadedImages >= images
  if (!isUploaded) return { ...steps, login, upload: pending, commitment: pending, submit: pending }
  const isPromised = steps.commitment.status !== 'done' || page.commitmentChecked === true
  return { ...steps, login, commitment: isPromised ? steps.commitment : pending }
}

export const stepLabels: Readonly<Record<StepId, string>> = {
  images: '准备图片',
  login: '扫码登录',
  upload: '上传素材',
  commitment: '勾选承诺',
  submit: '提交',
}

/** Names of the steps for use within a sentence. */
export const stageNames: typeof stepLabels = { ...stepLabels, login: '登录', upload: '上传图片' }
