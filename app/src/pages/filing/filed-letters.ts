import { recordOf, textOf } from '../../../../shared/records.ts'
import { readStored, writeStored } from '../../services/stored-json.ts'

/** Whose letter is filed. */
export interface FiledLetter {
  readonly characterName: string
  readonly orderId: string
}

/** So long a result on the page is taken for this letter's, and nobody means to file it again. */
export const SUBMIT_WATCH_MAX_MS = 10 * 60 * 1000

const key = 'douyin_report_filed'

/** When the letter was submitted; 0 when it wasn't, or long ago. The launcher may have been closed since. */
export function lastFilingOf(letter: FiledLetter): number {
  return recentFilings().find(filing => isSameLetter(filing, letter))?.time ?? 0
}

/** A time of 0: it was not submitted after all. */
export function noteFiling({ characterName, orderId }: FiledLetter, time: number): void {
  const filing = { characterName, orderId, time }
  const others = recentFilings().filter(other => !isSameLetter(other, filing))
  writeStored(key, time > 0 ? [...others, filing] : others)
}

export function isSameLetter(one: FiledLetter, other: FiledLetter): boolean {
  return one.characterName === other.characterName && one.orderId === other.orderId
}

function recentFilings() {
  const stored = readStored(key)
  return (Array.isArray(stored) ? stored : [])
    .map(recordOf)
    .map(({ characterName, orderId, time }) => {
      return { characterName: textOf(characterName), orderId: textOf(orderId), time: Number(time) }
    })
    .filter(({ time }) => time <= Date.now() && Date.now() < time + SUBMIT_WATCH_MAX_MS)
}
