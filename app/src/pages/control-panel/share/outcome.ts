import type { ExportedBundle } from '../../../../bridge/control-panel.ts'
import { i18n } from '../../../services/i18n.ts'
import { joinedNames, reasonOf } from '../../../services/user-language.ts'
import { showSuccess, showWarning } from '../../../utils/toast.ts'

/** Shows that an export or import is done, and what is missing. Empty texts are ignored. */
export function showOutcome(done: string, ...problems: readonly string[]): void {
  const lines = problems.filter(Boolean)
  if (lines.length === 0) showSuccess(done)
  else showWarning([done, ...lines].join('\n'))
}

/**
 * Shows that an export is done. Names the models whose files are in it, the model that its expressions need, and what is
 * missing.
 */
export function showExported(
  done: string,
  { models, neededModel }: Pick<ExportedBundle, 'models' | 'neededModel'>,
  problems: readonly string[],
): void {
  const included = missingText('cp.share.modelsIncluded', models)
  const needed = neededModel ? i18n.t('cp.share.expressionsOf', { name: neededModel }) : ''
  showOutcome([done, included, needed].filter(Boolean).join('\n'), ...problems)
}

const maxNames = 8

type LeftOutKey =
  'leftOut' | 'unreadable' | 'harmful' | 'webPages' | 'scenesOfWebPages' | 'pageParameters' | 'unread' | 'notExported'
type ImportKey = 'notHere' | 'unknownFiles' | 'foreignPages' | 'kept'

/** Returns an empty text if there are no names. */
export function missingText(
  key: `cp.share.${LeftOutKey | ImportKey | 'modelsIncluded'}`,
  missing: readonly string[] = [],
): string {
  const all = [...new Set(missing.filter(Boolean))]
  return all.length === 0 ? '' : i18n.t(key, { names: shortNameList(all), count: all.length })
}

type LeftOut = Pick<
  ExportedBundle,
  'missing' | 'unreadable' | 'harmful' | 'webPages' | 'scenesOfWebPages' | 'pagesWithoutParameters' | 'pinnedItems'
>

/**
 * Returns the messages about files that an export has left out. `missingTargets` are names that were already missing in
 * the workflows.
 */
export function leftOutTexts(answer: LeftOut, missingTargets: readonly string[] = []): readonly string[] {
  const { missing = [], unreadable = [], pinnedItems = [] } = answer
  const refused = namesByReason(unreadable.map(asset => ({ name: asset.name, reason: reasonOf(asset) })))
  const models = shortNameList([...new Set(pinnedItems.map(({ model }) => model))])
  const pinned = [...new Set(pinnedItems.map(({ name }) => name))]
  return [
    missingText('cp.share.leftOut', [...missingTargets, ...missing]),
    ...refused.map(({ names, reason }) => missingText('cp.share.unreadable', [`${names} (${reason})`])),
    missingText('cp.share.harmful', answer.harmful),
    missingText('cp.share.webPages', answer.webPages),
    missingText('cp.share.scenesOfWebPages', answer.scenesOfWebPages),
    missingText('cp.share.pageParameters', answer.pagesWithoutParameters),
    pinned.length === 0 ? '' : i18n.t('cp.share.pinnedItems', { models, names: shortNameList(pinned) }),
  ]
}

/** Returns each reason once, with the names of all assets that it applies to. */
export function namesByReason(assets: readonly { readonly name: string; readonly reason: string }[]) {
  const groups = Map.groupBy(assets, ({ reason }) => reason)
  return [...groups].map(([reason, group]) => ({ reason, names: shortNameList(group.map(({ name }) => name)) }))
}

/** Returns as many names as fit into a message. */
export function shortNameList(names: readonly string[]): string {
  const more = names.length > maxNames ? ` … (+${names.length - maxNames})` : ''
  return joinedNames(names.slice(0, maxNames)) + more
}
