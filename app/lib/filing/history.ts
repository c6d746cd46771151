/*
 * Keeps a short log of filed reports as a JSON file in the user data folder. Adding a receipt
 * reads the stored entries, puts the new one in front, cuts the list and replaces the file. These
 * steps run inside one gate, since two overlapping additions would start from the same list and
 * one would be lost.
 */
import path from 'node:path'
import { readIfThere } from '../../../platform/file-lookup.ts'
import { replaceFile, setAsideSync } from '../../../platform/files.ts'
import { userDataFolder } from '../../../platform/folders.ts'
import { ExclusiveGate } from '../../../shared/async/exclusive-gate.ts'
import type { ReportHistoryEntry, ReportReceipt } from '../../../shared/filing.ts'
import { isRecord, valuesIn } from '../../../shared/records.ts'

const HISTORY_FILE = 'douyin-report-history.json'
const HISTORY_LIMIT = 50
const writing = new ExclusiveGate()

/** Adds a receipt. Fails when the history can't be read now, since the earlier receipts would be overwritten. */
export function recordReport(receipt: ReportReceipt): Promise<ReportHistoryEntry> {
  return writing.run(async () => {
    const entry = entryOf(receipt, new Date())
    // A rejected read stops here, before the file is replaced. With 50 entries stored, the new one
    // makes 51 and the oldest is dropped.
    const entries = [entry, ...(await readHistory())].slice(0, HISTORY_LIMIT)
    await replaceFile(historyPath(), JSON.stringify({ version: 1, entries }, null, 2))
    return entry
  })
}

/** Returns the receipts, the newest first. A damaged file counts as empty; a copy of it is kept. */
export async function readHistory(): Promise<readonly ReportHistoryEntry[]> {
  const text = await readIfThere(historyPath())
  // No file yet is the normal first use, so nothing is set aside.
  if (text === null) return []
  const entries = entriesIn(text)
  if (!entries) setAsideSync(historyPath())
  return entries ?? []
}

function entriesIn(text: string): readonly ReportHistoryEntry[] | null {
  try {
    const history: unknown = JSON.parse(text)
    // Only the outer shape is checked; the elements are returned as stored.
    return isRecord(history) && Array.isArray(history.entries) ? history.entries : null
  } catch {
    return null
  }
}

function entryOf({ characterName, orderId, images, note }: ReportReceipt, time: Date): ReportHistoryEntry {
  // Null or undefined becomes an empty string.
  const cut = (text: unknown, length: number) => String(text || '').slice(0, length)
  return {
    time: time.toISOString(),
    characterName: cut(characterName, 80),
    orderId: cut(orderId, 80),
    images: valuesIn(images)
      .slice(0, 12)
      .map(name => cut(name, 120)),
    status: 'submitted',
    note: cut(note, 200),
  }
}

function historyPath(): string {
  return path.join(userDataFolder(), HISTORY_FILE)
}
