/*
 * Lets tests run the real i18n service on freshly collected texts by replacing the console output,
 * window and fetch.
 */
import { vi } from 'vitest'
import { collectTexts } from '../../scripts/texts.ts'
import type { Language } from '../config/features.ts'
import { i18n } from '../services/i18n.ts'

const { tables } = await collectTexts(`${import.meta.dirname}/..`)

/** Loads the program's texts in one language, for tests. */
export async function useTexts(language: Language): Promise<void> {
  for (const method of ['log', 'warn'] as const) vi.spyOn(console, method).mockImplementation(() => {})
  vi.stubGlobal('window', globalThis.window ?? new EventTarget())
  // Cuts five characters from each end of the path: i18n/en-US.json leaves en-US.
  vi.stubGlobal('fetch', async (file: string) => Response.json(tables[file.slice(5, -5) as Language]))
  await i18n.setLanguage(language)
}
