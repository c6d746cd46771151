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

/** Titles of the steps. */
export const stepLabels: Readonly<Record<StepId, string>> = {
  images: '准备图片',
  login: '扫码登录',
  upload: '上传素材',
  commitment: '勾选承诺',
  submit: '提交',
}

/** The same in a sentence. */
export const stageNames: typeof stepLabels = { ...stepLabels, login: '登录', upload: '上传图片' }
