/*
 * Fills a note from the names and hints in a camera's config, with a fallback for each required
 * text, so that a camera without them still gets a readable note.
 */
import { filledText, recordOf, type UnknownRecord } from '../../../../../../shared/records.ts'
import { OfficialCameraGuides } from '../../cameras/guides/official-guides.ts'
import type { PackageAsset } from '../assets/package-asset.ts'

/** Returns the note that tells streamers to save a camera for their own model. */
export function cameraNote(asset: PackageAsset, noteImagePath: string): UnknownRecord {
  const config = recordOf(asset.configData)
  // A guide in the config wins over the one looked up. Its `key` is the first choice for `target`,
  // before the camera's own key and the asset id.
  const guide = recordOf(config.cameraGuide ?? OfficialCameraGuides.resolve(config, asset))
  const names = recordOf(config.nameI18n)
  const hints = recordOf(config.bindingHintI18n)
  const chinese = filledText(names['zh-CN'], asset.title) || '镜头'
  // Added to the note only if the config has a name in some language. Otherwise the Chinese
  // `title` stands alone.
  const titleI18n = {
    'zh-CN': `${chinese}需要校准`,
    'en-US': `${filledText(names['en-US'], asset.title) || 'Camera'} needs setup`,
    'ja-JP': `${filledText(names['ja-JP'], asset.title) || 'カメラ'} の調整が必要`,
  }
  return {
    target: filledText(guide.key, recordOf(config.meta).officialCameraKey, asset.assetId),
    kind: 'camera',
    title: titleI18n['zh-CN'],
    text: filledText(hints['zh-CN']) || defaultHint,
    media: noteImagePath ? { image: noteImagePath } : {},
    ...(hasTexts(names) && { titleI18n }),
    ...(hasTexts(hints) && { textI18n: hints }),
  }
}

const defaultHint =
  '请在 VTube Studio 里调整您的角色，让 VTube Studio 里的画面和参考图一致：按住鼠标左键拖动角色位置，使用鼠标滚轮放大或缩小角色，调整好后回到启动器保存。'

/**
 * Texts that are all empty count as none, which keeps empty translations out of the note.
 */
function hasTexts(texts: UnknownRecord): boolean {
  return Object.values(texts).some(Boolean)
}
