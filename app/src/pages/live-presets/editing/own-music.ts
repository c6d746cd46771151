import { recordOf } from '../../../../../shared/records.ts'
import { apiService } from '../../../services/api-service.ts'
import { i18n } from '../../../services/i18n.ts'
import { reasonOf } from '../../../services/user-language.ts'
import { showWarning } from '../../../utils/toast.ts'
import { pathToFileUrl } from '../../control-panel/workflow/audio/file-address.ts'
import type { WorkflowScript } from '../../control-panel/workflow/records.ts'

/** Copies the music out of the package, which may be moved, replaced or cleared while the user keeps his workflow. */
export async function withOwnMusic(workflow: WorkflowScript): Promise<WorkflowScript> {
  const files = [...new Set(workflow.audios.map(({ path }) => path).filter(Boolean))]
  if (files.length === 0) return workflow
  const answer = await apiService.cpImportAssets({ domain: 'audio', source_paths: files })
  const results = answer.results ?? []
  const copies = new Map(results.flatMap(result => (result.success ? [[result.source_path, result.targetPath]] : [])))
  if (copies.size < files.length) {
    const reason = results.map(reasonOf).find(Boolean) ?? reasonOf(answer)
    showWarning(i18n.t('livePresets.assetsMissing', { count: files.length - copies.size, reason }))
  }
  const audios = workflow.audios.map(clip => {
    const path = copies.get(clip.path)
    return path
      ? { ...clip, path, url: pathToFileUrl(path), meta: { ...recordOf(clip.meta), installedPath: path } }
      : clip
  })
  return { ...workflow, audios, audio: audios[0] ?? null }
}
