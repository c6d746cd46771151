import { firstFilledText, recordOf, recordsIn, textOf, type UnknownRecord } from '../../../../../shared/records.ts'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { i18n } from '../../../services/i18n.ts'

/** An author's note on one part of a preset, mostly on a camera. */
export interface LivePresetNote {
  readonly isOfCamera: boolean
  /** Name or key of the part. */
  readonly target: string
  /** `title` and `text` are empty if the author wrote nothing in the user's language. */
  readonly title: string
  readonly text: string
  /** Path or address of a reference image. Can be empty. */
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

/** Returns a text without a language only if the user's language is Chinese, in which such notes are written. */
function ifChinese(text: unknown): string {
  return i18n.getLanguage() === 'zh-CN' ? textOf(text) : ''
}

/** Returns an empty text if there is none in the user's language. Other languages are not used instead. */
export function inCurrentLanguage(texts: unknown): string {
  return textOf(recordOf(texts)[i18n.getLanguage()])
}
