import type { PageReading } from './page-scripts.ts'

/** The site's own list; null when nobody could read it. */
export type Filings = readonly string[] | null

export interface Evidence {
  /** When somebody was about to submit. */
  readonly before: PageReading
  readonly now: PageReading
  /** With what words the form has confirmed the submission already; empty when with none. */
  readonly said: string
  readonly filingsBefore: Filings
  readonly filingsNow: Filings
}

export interface Verdict {
  /** Null when nobody can tell. */
  readonly isSubmitted: boolean | null
  readonly said: string
  /** The words on the page, or the new entry in the list. */
  readonly proof: string
}

/** Only what is new proves a submission, and only with the form gone or a new entry in the list. */
export function verdictOf({ before, now, said: saidBefore, filingsBefore, filingsNow }: Evidence): Verdict {
  const said = saidBefore || confirmationIn(before, now)
  const newFiling = newFilingIn(filingsBefore, filingsNow)
  const isThere = keepsForm(before, now)
  const isConfirmed = said !== '' && !isThere && !now.loginModalVisible
  if (newFiling || isConfirmed) return { isSubmitted: true, said, proof: said || newFiling || '' }
  return { isSubmitted: isThere || newFiling === '' ? false : null, said, proof: '' }
}

/** The form is there as it was filled in. */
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

/** What only tells the state of a filing counts when it stands in the form's place. */
function confirmationIn(before: PageReading, now: PageReading): string {
  if (!isSamePage(before, now)) return ''
  const words = hasForm(now) ? /提交成功|报备成功|已成功提交/ : /成功|审核/
  const isDenial = (line: string) => /失败|未|不|无法|勿|重复|再试|[过功]后/.test(line)
  return now.results.find(line => !before.results.includes(line) && words.test(line) && !isDenial(line)) ?? ''
}

/**
 * The list must be the one before with one more in it; the last may have gone to the next page. Empty when nothing is
 * new, null when that is not known.
 */
function newFilingIn(before: Filings, now: Filings): string | null {
  if (!before || !now) return null
  const [old, current] = [before.map(withoutState), now.map(withoutState)]
  const place = current.findIndex((filing, index) => filing !== old[index])
  if (place < 0) return current.length === old.length ? '' : null
  const after = current.slice(place + 1)
  const isRestOf = (rest: readonly string[]) => after.every((filing, index) => filing === rest[index])
  const isLonger = current.length === old.length + 1
  // of several that look alike, one may only have changed its words
  const hasRoom = isLonger || (current.length === old.length && after.length > 0 && !isRestOf(old.slice(place + 1)))
  return hasRoom && isRestOf(old.slice(place)) ? (now[place] ?? null) : null
}

/** An earlier filing may be decided at any moment. */
function withoutState(filing: string): string {
  return filing.replace(/审核中|待审核|审核通过|已通过审核|已通过|审核未通过|审核不通过|未通过|已驳回|已拒绝/, '')
}
