import type { FreeModelDelivery } from '../../../../shared/free-models.ts'
import { firstFilledText, recordOf, type UnknownRecord } from '../../../../shared/records.ts'
import { i18n } from '../../services/i18n.ts'

/** Where the user can download a free model from a cloud disk. Unknown values are empty. */
export interface ExternalDownloadInfo {
  readonly link: string
  readonly extractCode: string
  readonly provider: string
  readonly fileName: string
  readonly instructions: string
}

export function isExternalDownloadResult(answer: FreeModelDelivery): boolean {
  const { external_download, requires_external_download, code } = answer
  return external_download === true || requires_external_download === true || code === 'FREE_MODEL_EXTERNAL_DOWNLOAD'
}

/** Reads the cloud disk link from an answer. Versions of the service use different members for it. */
export function getExternalDownloadInfo(answer: FreeModelDelivery): ExternalDownloadInfo {
  const reply: UnknownRecord = { ...answer }
  const data = recordOf(reply.data)
  const inner = [recordOf(reply.download_info), recordOf(data.download_info), data]
  const find = (names: readonly string[], namesInReply = names) =>
    firstFilledText(
      ...inner.flatMap(source => names.map(name => source[name])),
      ...namesInReply.map(name => reply[name]),
    )
  const fileNames = ['file_name', 'fileName', 'filename']
  const instructions = ['instructions', 'instruction', 'description', 'desc']
  return {
    link: find(['download_url', 'url', 'link']),
    extractCode: find(['extract_code', 'extractCode', 'extraction_code', 'password', 'pwd']),
    provider: find(['provider', 'platform', 'download_type', 'downloadType', 'type']) || i18n.t('freeModels.cloudDisk'),
    fileName: find([...fileNames, 'name'], fileNames),
    instructions: find([...instructions, 'tips'], [...instructions, 'message', 'error']),
  }
}

/** Returns the instructions for the user. Replaces those that the service has written for the launcher. */
export function getExternalDownloadInstructions({ instructions }: ExternalDownloadInfo): string {
  const isForPrograms = instructions.includes('启动器') && /网盘|链接/.test(instructions)
  return instructions && !isForPrograms ? instructions : i18n.t('freeModels.openLinkOutside')
}
