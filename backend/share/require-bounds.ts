import { isTooLarge } from '../../shared/outside-records.ts'
import { ActionFailure } from '../failures.ts'

/** Throws if the records hold more than any launcher would import. */
export function requireBounds(...records: readonly unknown[]): void {
  if (!records.some(isTooLarge)) return
  throw new ActionFailure({
    zh: '选择的内容过多，一个分享包装不下。请减少内容后分几次导出',
    en: 'This is more than one package can hold. Export it in several parts',
    ja: '内容が多すぎて 1 つのパッケージに収まりません。何回かに分けてエクスポートしてください',
  })
}
