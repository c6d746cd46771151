import type { Text } from './text.ts'

/** What a command reports while VTube Studio asks its user whether the launcher may come in. */
export const permissionQuestion = {
  zh: '请在 VTube Studio 的提示窗口中点击“允许”',
  en: 'VTube Studio is asking for your permission: click "Allow" there',
  ja: 'VTube Studio が許可を求めています。「許可」をクリックしてください',
} as const satisfies Text
