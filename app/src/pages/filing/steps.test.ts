/*
 * Checks how `stepsOnPage` corrects remembered step statuses after a new reading of the page. Each
 * row overrides a few fields of one base page and names only the statuses that should change; the
 * test merges these into the starting statuses and compares all five.
 */
import { expect, test } from 'vitest'
import type { ReportPageState } from '../../../../shared/filing.ts'
import { type Step, type StepId, type Steps, stepsOnPage } from './steps.ts'

const done: Step = { status: 'done', detail: '' }
const marked: Step = { status: 'active', detail: '红框按钮就是「提交」，请您自行点击' }
const steps: Steps = { images: done, login: done, upload: done, commitment: done, submit: marked }
const page = { pageReady: true, loggedIn: true, uploadedImages: 2, commitmentChecked: true } as ReportPageState

/**
 * Shared by two rows that differ in `submitted`: false resets upload, commitment and submit, while
 * null leaves every status alone.
 */
const elsewhere = { pageReady: false, onListPage: true, uploadedImages: 0, submitted: false }

test.each<[string, Partial<ReportPageState>, Partial<Record<StepId, Step['status']>>]>([
  ['the page as it was', {}, {}],
  ['an empty form', { uploadedImages: 0 }, { upload: 'pending', commitment: 'pending', submit: 'pending' }],
  ['a picture less', { uploadedImages: 1 }, { upload: 'pending', commitment: 'pending', submit: 'pending' }],
  ['a promise taken back', { commitmentChecked: false }, { commitment: 'pending' }],
  ['a request to sign in', { loginModalVisible: true }, { login: 'active' }],
  ['the list without this letter', elsewhere, { upload: 'pending', commitment: 'pending', submit: 'pending' }],
  ['a list that does not tell', { ...elsewhere, submitted: null }, {}],
  ['a page on its way', { pageReady: false, loggedIn: false, uploadedImages: 0 }, {}],
])('the steps of the filing assistant follow the site when it shows %s', (_case, change, expected) => {
  const before = { images: 'done', login: 'done', upload: 'done', commitment: 'done', submit: 'active' }
  // The 2 matches `uploadedImages` of the base page. With 1 the upload falls back to pending and
  // takes commitment and submit with it.
  const now = stepsOnPage(steps, 2, { ...page, ...change })
  const statuses = Object.fromEntries(Object.entries(now).map(([id, { status }]) => [id, status]))
  expect(statuses).toEqual({ ...before, ...expected })
})
