import { accountPage } from '../../../account/account-page.ts'
import { cleanLivePresetWorkflowName } from '../../share/workflows/live-preset-facts.ts'
import { filledText, presentText } from '../../workflow/values.ts'
import type { WorkflowScript } from '../../workflow/workflow-records.ts'
import { shortHash, slug, withEnding } from './texts.ts'

/** The names of packages and of the presets in them. */

export function packageIdFromTitle(title: unknown): string {
  const base = slug(title).replace(/(_?(package|包))+$/i, '')
  return slug(`${base.replace(/^_+|_+$/g, '') || 'live_preset'}_package`)
}

export interface PackageDefaults {
  /** Both are empty while nobody is signed in. */
  readonly title: string
  readonly packageId: string
}

/** A creator has one package, which grows with each version. */
export function livePresetAccountPackageDefaults(): PackageDefaults {
  const { user_id, id, uid, mail, username } = accountPage.profile?.user ?? {}
  const account = presentText(user_id, id, uid, mail, username)
  if (!account || account === '0') return { title: '', packageId: '' }
  const key = presentText(user_id, id, uid) ?? shortHash(account)
  return {
    title: `${filledText(username, mail) || '创作者'}官方直播预设包`,
    packageId: slug(`creator_${key}_official_live_presets`),
  }
}

/** Adds the id to those that are taken. */
export function uniqueLivePresetId(wanted: unknown, taken: Set<string>): string {
  const base = slug(wanted)
  let id = base
  for (let number = 2; taken.has(id) || isDeviceName(id); number += 1) id = withEnding(base, `_${number}`)
  taken.add(id)
  return id
}

/** Presets have files of their names, and Windows has none of these. */
function isDeviceName(id: string): boolean {
  return /^(con|prn|aux|nul|com\d|lpt\d)$/.test(id)
}

/** What is no version of three numbers is followed by the first one. */
export function nextLivePresetPackageVersion(previous: unknown): string {
  const [, major = '', minor = '', patch = ''] = /^(\d+)\.(\d+)\.(\d+)$/.exec(String(previous ?? '').trim()) ?? []
  return major ? `${BigInt(major)}.${BigInt(minor)}.${BigInt(patch) + 1n}` : '1.0.0'
}

export function livePresetWorkflowDisplayName({ name }: Partial<Pick<WorkflowScript, 'name'>>): string {
  return cleanLivePresetWorkflowName(name ?? '') || name || 'Live preset'
}
