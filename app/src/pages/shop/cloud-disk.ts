import { firstFilledText, recordOf, type UnknownRecord } from '../../../../shared/records.ts'
import { i18n } from '../../services/i18n.ts'

/** Where the user can download a bought model from a cloud disk. Unknown values are empty. */
export interface ExternalDownloadInfo {
  readonly type: string
  readonly provider: string
  readonly url: string
  readonly fileName: string
  readonly extractCode: string
}

/** Reads the cloud disk link from an answer. Versions of the service use different members for it. */
export function getShopExternalDownloadInfo(answer: object): ExternalDownloadInfo {
  const reply: UnknownRecord = { ...answer }
  const data = recordOf(reply.data)
  const sources = [reply, recordOf(reply.download_info), recordOf(data.download_info), data]
  const find = (...names: readonly string[]) =>
    firstFilledText(...sources.flatMap(source => names.map(name => source[name])))
  return {
    type: find('download_type', 'downloadType'),
    provider: find('provider') || i18n.t('shop.cloudDisk'),
    url: find('download_url', 'download_link', 'url', 'link'),
    fileName: find('file_name', 'fileName'),
    extractCode: find('extract_code', 'extractCode', 'extraction_code', 'password', 'pwd'),
  }
}

export function isShopExternalDownloadResult(answer: { readonly success: boolean }): boolean {
  const { type, url } = getShopExternalDownloadInfo(answer)
  return answer.success && (type === 'external_link' || url !== '')
}
