import { firstFilledText, recordOf, recordsIn, textOf, type UnknownRecord } from '../../../../../shared/records.ts'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { i18n } from '../../../services/i18n.ts'

/** What an author says of one thing in his preset, mostly of a camera. */
export interface LivePresetNote {
  readonly isOfCamera: boolean
  /** The name or key of that thing. */
  readonly target: string
  /** Both are empty where the author says nothing in the user's language. */
  readonly title: string
  readonly text: string
  /** Path or address of a picture to compare with; may be empty. */
  readonly image: string
}

export function notesOf({ notes }: LivePresetSummary): readonly LivePresetNote[] {
  return recordsIn(notes).map(noteOf)
}

function noteOf({ kind, target, title, text, titleI18n, textI18n, media }: UnknownRecord): LivePresetNote {
  return {
    isOfCamera: kind === 'camera',
    target: firstFilledText(target),
    title: inCurrentLanguage(titleI18n) || ifChinese(title),
    text: inCurrentLanguage(textI18n) || ifChinese(text),
    image: textOf(recordOf(media).image),
  }
}

/** Authors write Chinese where they name no language. */
function ifChinese(text: unknown): string {
  return i18n.getLanguage() === 'zh-CN' ? textOf(text) : ''
}

/** No other language stands in for the user's own. */
export function inCurrentLanguage(texts: unknown): string {
  return textOf(recordOf(texts)[i18n.getLanguage()])
}
