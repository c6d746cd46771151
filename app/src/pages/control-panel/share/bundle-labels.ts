import { kindOfTab } from '../tab-definitions.ts'

/** Names of tabs and bundle types for messages, in Chinese. They are translated when a message is shown. */

/** Other tabs are called like their cards. */
const tabs: Readonly<Record<string, string>> = { expressions: '按键表情', postfx: '后处理效果', workflow: '工作流' }

export function describeTab(tabId: unknown): string {
  const id = String(tabId || '')
  if (!id) return '当前'
  return (Object.hasOwn(tabs, id) && tabs[id]) || kindOfTab(id)?.moduleLabel || `${id} `
}

const kinds: Readonly<Record<string, string>> = {
  cp_workflow_share: '工作流分享包',
  cp_workflow_list_share: '工作流列表分享包',
  cp_control_panel_share: '整个中控台分享包',
}

/** Returns the name of a bundle's type. Uses the manifest's type if `type` is missing. */
export function describeBundleType(
  type: unknown,
  manifest: { readonly type?: unknown; readonly tabId?: unknown } = {},
): string {
  const kind = String(type || manifest.type || '')
  if (kind === 'cp_tab_share') return `${describeTab(manifest.tabId)}面板分享包`
  if (Object.hasOwn(kinds, kind)) return kinds[kind] ?? ''
  return kind ? `未知类型分享包（${kind.slice(0, 40)}）` : '未知分享包'
}
