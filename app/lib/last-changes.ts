import { showErrorBox } from '../../platform/shell/index.ts'
import { errorText } from '../../shared/results.ts'
import type { Text } from '../../shared/text.ts'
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
      const { title, diskFull, fails, buttons } = texts[messageBoxLanguage()]
      const reason = (error as NodeJS.ErrnoException).code === 'ENOSPC' ? diskFull : fails
      if ((await showErrorBox(title, reason, buttons)) !== 1) return
    }
  }
}

/** The first button is also what closing the box means. */
const texts: Readonly<Record<keyof Text, { title: string; diskFull: string; fails: string; buttons: string[] }>> = {
  zh: {
    title: '最近的更改尚未保存',
    diskFull: '磁盘已满，关闭启动器会丢失最近的更改。请清理磁盘空间，然后重试。',
    fails: '无法写入设置文件，关闭启动器会丢失最近的更改。请关闭正在使用它的程序，或检查文件夹权限，然后重试。',
    buttons: ['放弃更改', '重试'],
  },
  en: {
    title: 'Your last changes are not saved',
    diskFull:
      'The disk is full, and your last changes are lost when the launcher closes. Free some space, then try again.',
    fails:
      'The settings file cannot be written, and your last changes are lost when the launcher closes. Close programs that use it, or check the permissions of its folder, then try again.',
    buttons: ['Discard changes', 'Try again'],
  },
  ja: {
    title: '最後の変更が保存されていません',
    diskFull:
      'ディスクの空き容量がないため、このままランチャーを閉じると最後の変更が失われます。空き容量を増やして、もう一度お試しください。',
    fails:
      '設定ファイルに書き込めないため、このままランチャーを閉じると最後の変更が失われます。ファイルを使用中のプログラムを閉じるか、フォルダーのアクセス権を確認して、もう一度お試しください。',
    buttons: ['変更を破棄', '再試行'],
  },
}
