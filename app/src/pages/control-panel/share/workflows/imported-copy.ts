import { filledText, isRecord } from '../../../../../../shared/records.ts'
import { fillIn, i18n } from '../../../../services/i18n.ts'
import { wfId, wfNow } from '../../workflow/ids.ts'
import { WORKFLOW_DEFAULT_NAME } from '../../workflow/normalize.ts'
import { getAudios } from '../../workflow/timeline-model.ts'
import type { WorkflowScript } from '../../workflow/workflow-records.ts'
import { withoutImportMarks } from './live-preset-facts.ts'

export interface CopyOptions {
  readonly name?: string
  readonly nameBase?: string
  /** True or missing: the new name says that the workflow was imported. False: it only gets a number if needed. */
  readonly importSuffix?: boolean
}

/** Returns a copy of a workflow with new ids and a free name. Null if `script` isn't a workflow. */
export function importedCopy(
  script: WorkflowScript | null,
  usedNames: ReadonlySet<string>,
  { name, nameBase, importSuffix }: CopyOptions = {},
): WorkflowScript | null {
  if (!isRecord(script)) return null
  const copy = structuredClone(script)
  const now = wfNow()
  const audios = getAudios(copy).map(clip => ({ ...clip, id: wfId('audio') }))
  return {
    ...copy,
    id: wfId('wf'),
    name: freeName(filledText(name, nameBase, script.name), usedNames, importSuffix),
    createdAt: now,
    updatedAt: now,
    steps: copy.steps.map(step => ({ ...step, id: wfId('step') })),
    audios,
    audio: audios[0] ?? null,
    meta: { ...copy.meta, importedFromWorkflowId: script.id || '' },
  }
}

/** Maximum length. A longer name would fill the whole window in messages. */
const maxNameLength = 200

export function freeName(wanted: string, usedNames: ReadonlySet<string>, importSuffix = true): string {
  const given = (importSuffix ? withoutImportMarks(wanted) : wanted.trim()).slice(0, maxNameLength)
  const isNameless = given === '' || given === WORKFLOW_DEFAULT_NAME
  const base = isNameless ? i18n.t('workflow.defaultName', WORKFLOW_DEFAULT_NAME) : given
  const marked = (number: string) => base + fillIn(i18n.t('workflow.share.importMark', '（导入{number}）'), { number })
  const first = importSuffix ? marked('') : base
  const numbered = (number: number) => (importSuffix ? marked(` ${number}`) : `${base} ${number}`)
  if (!usedNames.has(first)) return first
  for (let number = 2; number <= 999; number += 1) if (!usedNames.has(numbered(number))) return numbered(number)
  return numbered(wfNow())
}
