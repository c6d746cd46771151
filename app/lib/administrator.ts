import { runsAsAdministrator, type ShellWindow } from '../../platform/shell/index.ts'
import type { Text } from '../../shared/text.ts'
import { messageBoxLanguage } from './diagnostics.ts'
import { state } from './shared.ts'

/**
 * Warns when the launcher still has administrator rights after `restartAsUser` (`main.ts`): VTube Studio can't see
 * encrypted models then.
 */
export function warnAdministrator(window: ShellWindow): void {
  if (!runsAsAdministrator()) return
  const language = messageBoxLanguage()
  const box = {
    kind: 'warning',
    title: title[language],
    message: advice[language],
    buttons: ['OK'],
    cancel: 0,
  } as const
  window.on('loaded', async () => {
    await window.show().catch(() => {})
    await state.shell?.dialogs.showMessage(box)
  })
}

const title: Text = {
  zh: '启动器正以管理员身份运行',
  en: 'The launcher runs as administrator',
  ja: 'ランチャーが管理者として実行されています',
}
const advice: Text = {
  zh: '这样 VTube Studio 看不到加密模型。请关闭启动器，再以普通方式（不使用管理员权限）启动。如果它总是以管理员身份启动，请在程序属性的“兼容性”中取消该选项。',
  en: 'VTube Studio does not see encrypted models this way. Close the launcher and start it without administrator rights. If it always starts with them, switch that off in its properties, under "Compatibility".',
  ja: 'この状態では VTube Studio から暗号化モデルが見えません。ランチャーを終了し、管理者権限なしで起動してください。常に管理者として起動する場合は、プログラムのプロパティの「互換性」で解除してください。',
}
