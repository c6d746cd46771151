import type { Text } from './text.ts'

/** What a command reports while VTube Studio asks its user whether the launcher may come in. */
export const permissionQuestion = {
  zh: '请在 VTube Studio 的提示窗口中点击“允许”',
  en: 'VTube Studio is asking for your permission: click "Allow" there',
  ja: 'VTube Studio が許可を求めています。「許可」をクリックしてください',
} as const satisfies Text

/** The user has clicked "Deny". */
export const permissionRefusal = {
  zh: 'VTube Studio 中已拒绝本启动器的插件权限。请从启动器重新启动模型或重新进入控制面板，并点击“允许”',
  en: 'The launcher was denied plugin access in VTube Studio. Open the control panel again and click "Allow"',
  ja: 'VTube Studio でランチャーのプラグインアクセスが拒否されています。コントロールパネルを開き直し、「許可」をクリックしてください',
} as const satisfies Text
