/*
 * Checks how `verdictOf` weighs what the page shows against the site's list of filings. A table
 * lays single changes over one completed form, with two earlier filings as the list before; the
 * separate tests cover an empty list, entries that look alike and a confirmation carried from one
 * call to the next. The expected answer has three values, and null means that the evidence allows
 * neither yes nor no.
 */
import { expect, test } from 'vitest'
import { completeForm as form } from './fake-page.ts'
import type { PageReading } from './page-scripts.ts'
import { type Filings, verdictOf } from './proof.ts'

const hint = '审核通过后即可开播'
const old = ['春樱 11-08 审核中', '夏柠 06-21 审核通过']
const fresh = '琥珀狐 01-02 审核中'
const noForm = { submitFound: false, fileInputCount: 0, uploadedImages: 0 }
/**
 * The different `loadedAt` makes this another page load, so its result lines can't confirm
 * anything and the verdict rests on the filings.
 */
const list = { ...noForm, url: 'https://creator.douyin.example/v/copyright/list', loadedAt: 2, results: ['审核中'] }

type Case = readonly [what: string, page: Partial<PageReading>, filings: Filings, submitted: boolean | null]

// Rows with the list compare entries without their review status. In the full list, the new entry
// is at position 0 and the one after it matches the start of the old list, so the last old entry
// was pushed out: true. With the unknown entry in last place, nothing follows it to show such a
// shift: null.
test.each<Case>([
  ['the form as it was', {}, null, false],
  ['the form after a silent submission', {}, [fresh, ...old], true],
  ['the form with a refusal', { results: [hint, '提交失败，请稍后再试'] }, old, false],
  ['a success in the place of the form', { ...noForm, results: ['提交成功'] }, null, true],
  [
    'the state of an earlier filing, or of this one, in the place of the form',
    { ...noForm, results: ['您有报备正在审核中，请等待审核结果'] },
    null,
    null,
  ],
  [
    'the same while the site may still be working',
    { ...noForm, isSubmitPressed: true, results: ['您有报备正在审核中，请等待审核结果'] },
    old,
    null,
  ],
  [
    'an earlier filing that was submitted, in the place of the form',
    { ...noForm, results: ['您已成功提交过报备，请等待审核结果', '您的报备已提交成功'] },
    null,
    null,
  ],
  ['a short message in the place of the form', { ...noForm, results: ['已成功提交'] }, null, true],
  ['an empty form that confirms', { uploadedImages: 0, results: [hint, '提交成功'] }, null, true],
  ['a refusal in the place of the form', { ...noForm, results: ['已有报备审核中，请勿重复提交'] }, null, null],
  ['an error beside the old hint', { ...noForm, results: [hint] }, null, null],
  ['a hint that comes late', { ...noForm, results: ['提交成功后请等待', '审核通过后可开播'] }, null, null],
  ['a request to sign in', { ...noForm, results: ['提交成功'], loginModalVisible: true }, null, null],
  ['another page that speaks of success', { ...noForm, loadedAt: 2, results: ['提交成功'] }, null, null],
  [
    'the same in a page that replaces its content',
    { ...noForm, url: 'https://x/help', results: ['提交成功'] },
    old,
    false,
  ],
  ['a new form', { loadedAt: 2, uploadedImages: 0 }, null, null],
  ['the list of earlier filings', list, old, false],
  ['a list that cannot be read', list, null, null],
  ['the list with this one', list, [fresh, ...old], true],
  ['the same below what always stands on top', list, ['置顶 已通过', fresh, ...old], null],
  ['an earlier filing that was decided meanwhile', list, ['春樱 11-08 审核通过', '夏柠 06-21 审核通过'], false],
  ['an earlier filing whose words have changed', list, ['春樱 11-08 审核通过 下载证书', '夏柠 06-21 审核通过'], null],
  ['a full list, whose last entry has gone to the next page', list, [fresh, '春樱 11-08 审核中'], true],
  ['another entry in the last place', list, ['春樱 11-08 审核中', fresh], null],
  ['a filing that was withdrawn', list, ['夏柠 06-21 审核通过'], null],
])('the assistant knows whether %s proves a submission', (_what, page, filingsNow, submitted) => {
  const now = { ...form, ...page }
  const { isSubmitted, proof } = verdictOf({ before: form, now, confirmation: '', filingsBefore: old, filingsNow })
  expect(isSubmitted).toBe(submitted)
  // A proof must be given exactly when the verdict is true, so false and null both need an empty
  // one.
  expect(proof !== '').toBe(submitted === true)
})

// From an empty list, one entry is exactly one more. Two entries exceed that, so the list before
// may not have been complete.
test('a single entry in a list that was empty proves a first filing, several do not', () => {
  const evidence = { before: form, now: { ...form, ...list }, confirmation: '', filingsBefore: [] }
  expect(verdictOf({ ...evidence, filingsNow: [fresh] }).isSubmitted).toBe(true)
  expect(verdictOf({ ...evidence, filingsNow: old }).isSubmitted).toBeNull()
})

test('a message about a review proves no submission, a new entry in the list does', () => {
  const now = { ...form, ...noForm, isSubmitPressed: true, results: ['您的实名认证审核中，请耐心等待'] }
  const verdict = (filingsNow: Filings) =>
    verdictOf({ before: form, now, confirmation: '', filingsBefore: [], filingsNow }).isSubmitted
  // An unchanged empty list gives null instead of false because submit was pressed on this same
  // page and the site may still be working.
  expect([null, [], [fresh]].map(verdict)).toEqual([null, null, true])
})

test('a decision on one of two earlier filings that look alike does not count as a new filing', () => {
  const [decided, waiting] = [`${fresh.replace('审核中', '审核通过')} 下载证书`, fresh]
  const evidence = { before: form, now: { ...form, ...list }, confirmation: '', filingsBefore: [waiting, waiting] }
  // The decided entry differs from the old one even without its status, but the list still has two
  // entries and the rest matches, so it may be an old entry with new text. Below, three entries
  // against two leave room for a new one.
  expect(verdictOf({ ...evidence, filingsNow: [decided, waiting] }).isSubmitted).toBeNull()
  expect(verdictOf({ ...evidence, filingsNow: [waiting, decided, waiting] }).isSubmitted).toBe(true)
})

test('a confirmation above the form proves a submission once the form is gone', () => {
  const evidence = { before: form, confirmation: '', filingsBefore: null, filingsNow: null }
  const above = verdictOf({ ...evidence, now: { ...form, results: [hint, '提交成功'] } })
  // The form is still there, so the answer is false, yet the confirmation is returned. Passing it
  // on lets the next call count it after the page has changed.
  expect(above.isSubmitted).toBe(false)
  expect(verdictOf({ ...evidence, now: { ...form, ...list }, confirmation: above.confirmation })).toMatchObject({
    isSubmitted: true,
  })
})
