import type { PageReading } from './page-scripts.ts'

/** Entries in the site's list of filings. Null when it couldn't be read. */
export type Filings = readonly string[] | null

export interface Evidence {
  /** The page right before the letter could be submitted. */
  readonly before: PageReading
  readonly now: PageReading
  /** Confirmation that was already found on the page. Empty when there was none. */
  readonly confirmation: string
  readonly filingsBefore: Filings
  readonly filingsNow: Filings
}

export interface Verdict {
  /** Null when it is unknown whether the letter was submitted. */
  readonly isSubmitted: boolean | null
  readonly confirmation: string
  /** Confirmation on the page, or the new entry in the list. */
  readonly proof: string
}

/** Decides whether the letter was submitted: the list has a new entry, or a confirmation has replaced the form. */
export function verdictOf({
  before,
  now,
  confirmation: earlierConfirmation,
  filingsBefore,
  filingsNow,
}: Evidence): Verdict {
  const confirmation = earlierConfirmation || confirmationIn(before, now)
  const newFiling = newFilingIn(filingsBefore, filingsNow)
  const isThere = keepsForm(before, now)
  const isConfirmed = confirmation !== '' && !isThere && !now.loginModalVisible
  if (newFiling || isConfirmed) return { isSubmitted: true, confirmation, proof: confirmation || newFiling || '' }
  // The site may still be processing the submission
  const isUnderWay = now.isSubmitPressed && isSamePage(before, now)
  return { isSubmitted: isThere || (newFiling === '' && !isUnderWay) ? false : null, confirmation, proof: '' }
}

/** True when the page still shows the form with all its images. */
export function keepsForm(before: PageReading, now: PageReading): boolean {
  return hasForm(now) && isSamePage(before, now) && now.uploadedImages >= before.uploadedImages
}

export function isSamePage(one: PageReading, other: PageReading): boolean {
  const path = ({ url }: PageReading) => URL.parse(url)?.pathname
  return one.loadedAt === other.loadedAt && path(one) === path(other)
}

function hasForm(page: PageReading): boolean {
  return page.submitFound || page.fileInputCount > 0
}

/**
 * Returns the new line on the page that confirms the submission. Words such as "under review" or "you have already
 * submitted" don't count: they can be about an earlier filing or about the account.
 */
function confirmationIn(before: PageReading, now: PageReading): string {
  if (!isSamePage(before, now)) return ''
  const words = /提交成功|报备成功|已成功提交/
  const isDenial = (line: string) => /失败|未|不|无法|勿|重复|再试|[过功]后/.test(line)
  const mayBeOld = (line: string) => /您.*已|已有|(提交|报备)过/.test(line)
  const isConfirmation = (line: string) => words.test(line) && !isDenial(line) && !mayBeOld(line)
  return now.results.find(line => !before.results.includes(line) && isConfirmation(line)) ?? ''
}

/**
 * Returns the new entry in the site's list. Empty when there is none, null when it is unknown. The new list must be the
 * old one with one more entry; the last may have moved to the next page.
 */
function newFilingIn(before: Filings, now: Filings): string | null {
  if (!before || !now) return null
  const [old, current] = [before.map(withoutState), now.map(withoutState)]
  const position = current.findIndex((filing, index) => filing !== old[index])
  if (position < 0) return current.length === old.length ? '' : null
  const after = current.slice(position + 1)
  const isRestOf = (rest: readonly string[]) => after.every((filing, index) => filing === rest[index])
  const isLonger = current.length === old.length + 1
  // An entry that looks like others isn't always new: one of them may only have changed its text
  const hasRoom = isLonger || (current.length === old.length && after.length > 0 && !isRestOf(old.slice(position + 1)))
  return hasRoom && isRestOf(old.slice(position)) ? (now[position] ?? null) : null
}

/** Removes the review status from an entry, since the status may change at any time. */
function withoutState(filing: string): string {
  return filing.replace(/审核中|待审核|审核通过|已通过审核|已通过|审核未通过|审核不通过|未通过|已驳回|已拒绝/, '')
}
