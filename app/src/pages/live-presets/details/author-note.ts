import { textOf } from '../../../../../shared/records.ts'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { i18n } from '../../../services/i18n.ts'
import { inCurrentLanguage } from './preset-notes.ts'

/** Text that older packages contain if their author has written no note. */
const earlierDefault = '该直播预设包含镜头步骤，首次使用时建议根据自己的模型重新绑定镜头。'

/** Returns the author's note on the preset, or an empty text. */
export function livePresetAuthorNote({ authorNote, authorNoteI18n }: LivePresetSummary): string {
  const own = inCurrentLanguage(authorNoteI18n)
  if (own) return own
  const note = textOf(authorNote).trim()
  return note === earlierDefault ? i18n.t('livePresets.defaultCameraAuthorNote') : note
}
