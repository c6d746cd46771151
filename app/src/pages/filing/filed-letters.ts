import { recordOf, textOf, valuesIn } from '../../../../shared/records.ts'
import { readStored, writeStored } from '../../services/stored-json.ts'

/** Identifies a letter by its model and order. */
export interface FiledLetter {
  readonly characterName: string
  readonly orderId: string
}

/** For this time after a submission, results on the page belong to the letter, and it isn't filed again. */
export const SUBMIT_WATCH_MAX_MS = 10 * 60 * 1000

const key = 'douyin_report_filed'

/** Returns when the letter was submitted. 0 when it wasn't, or more than ten minutes ago. */
export function lastFilingTime(letter: FiledLetter): number {
  return recentFilings().find(filing => isSameLetter(filing, letter))?.time ?? 0
}

/** Stores when a letter was submitted. A time of 0 deletes the entry. */
export function storeFiling({ characterName, orderId }: FiledLetter, time: number): void {
  const filing = { characterName, orderId, time }
  const others = recentFilings().filter(other => !isSameLetter(other, filing))
  writeStored(key, time > 0 ? [...others, filing] : others)
}

export function isSameLetter(one: FiledLetter, other: FiledLetter): boolean {
  return one.characterName === other.characterName && one.orderId === other.orderId
}

function recentFilings() {
  const stored = readStored(key)
  return valuesIn(stored)
    .map(recordOf)
    .map(({ characterName, orderId, time }) => {
      return { characterName: textOf(characterName), orderId: textOf(orderId), time: Number(time) }
    })
    .filter(({ time }) => time <= Date.now() && Date.now() < time + SUBMIT_WATCH_MAX_MS)
}
