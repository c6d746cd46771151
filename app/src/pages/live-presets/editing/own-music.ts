/*
 * Has a workflow's music files copied by the backend and returns a workflow whose clips point to
 * the copies. Clips whose file couldn't be copied keep their old path, and the user is warned.
 */
import { recordOf } from '../../../../../shared/records.ts'
import { apiService } from '../../../services/api-service.ts'
import { pathToFileUrl } from '../../control-panel/workflow/audio/file-address.ts'
import type { WorkflowScript } from '../../control-panel/workflow/workflow-records.ts'
import { warnAboutMissingAssets } from '../install/missing-assets.ts'

/** Copies the workflow's music out of the package, which can be moved, replaced or deleted later. */
export async function withOwnMusic(workflow: WorkflowScript): Promise<WorkflowScript> {
  // Each file is sent once: three clips, two of them with the same path, give two files.
  const files = [...new Set(workflow.audios.map(({ path }) => path).filter(Boolean))]
  if (files.length === 0) return workflow
  const answer = await apiService.cpImportAssets({ domain: 'audio', source_paths: files })
  const results = answer.results ?? []
  const copies = new Map(results.flatMap(result => (result.success ? [[result.source_path, result.targetPath]] : [])))
  const missing = files.filter(file => !copies.has(file))
  // A file without a result of its own takes the whole answer as its reason, for example when the
  // request failed altogether.
  warnAboutMissingAssets(missing.map(file => results.find(({ source_path }) => source_path === file) ?? answer))
  const audios = workflow.audios.map(clip => {
    const path = copies.get(clip.path)
    return path
      ? { ...clip, path, url: pathToFileUrl(path), meta: { ...recordOf(clip.meta), installedPath: path } }
      : clip
  })
  // `audio` repeats the first clip, so it must be renewed together with the list.
  return { ...workflow, audios, audio: audios[0] ?? null }
}
