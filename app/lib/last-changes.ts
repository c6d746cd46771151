import { showErrorBox } from '../../platform/shell/index.ts'
import { errorText } from '../../shared/results.ts'
import { inLanguage } from '../../shared/text.ts'
import { messageBoxLanguage } from './diagnostics.ts'
import { hasUnsavedChanges, settleSharedRendererState } from './renderer-state.ts'
import { log } from './shared.ts'

/**
 * Saves the last changes after the window has closed. If that fails, such as on a full disk, the user decides whether
 * to try again or to lose them.
 */
export async function saveLastChanges(): Promise<void> {
  for (;;) {
    try {
      return await settleSharedRendererState()
    } catch (error) {
      log().error('[SharedState] 保存失败:', errorText(error))
      if (!hasUnsavedChanges()) return
      const { title, diskFull, fails, buttons } = inLanguage(texts, messageBoxLanguage())
      const reason = (error as NodeJS.ErrnoException).code === 'ENOSPC' ? diskFull : fails
      if ((await showErrorBox(title, reason, buttons)) !== 1) return
    }
  }
}

const texts = {
  title: { zh: '最近的更改尚未保存', en: 'Your last changes are not saved', ja: '最後の変更が保存されていません' },
  diskFull: {
    zh: '磁盘已满，关闭启动器会丢失最近的更改。请清理磁盘空间，然后重试。',
    en: 'The disk is full, and your last changes are lost when the launcher closes. Free some space, then try again.',
    ja: 'ディスクの空き容量がないため、このままランチャーを閉じると最後の変更が失われます。空き容量を増やして、もう一度お試しください。',
  },
  fails: {
    zh: '无法写入设置文件，关闭启动器会丢失最近的更改。请关闭正在使用它的程序，或检查文件夹权限，然后重试。',
    en: 'The settings file cannot be written, and your last changes are lost when the launcher closes. Close programs that use it, or check the permissions of its folder, then try again.',
    ja: '設定ファイルに書き込めないため、このままランチャーを閉じると最後の変更が失われます。ファイルを使用中のプログラムを閉じるか、フォルダーのアクセス権を確認して、もう一度お試しください。',
  },
  /** Closing the box counts as a click on the first button. */
  buttons: { zh: ['放弃更改', '重试'], en: ['Discard changes', 'Try again'], ja: ['変更を破棄', '再試行'] },
}
