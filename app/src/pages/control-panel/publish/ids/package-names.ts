import { filledText, trimmedText } from '../../../../../../shared/records.ts'
import { accountPage } from '../../../account/account-page.ts'
import { cleanLivePresetWorkflowName } from '../../share/workflows/live-preset-facts.ts'
import { presentText } from '../../workflow/values.ts'
import type { WorkflowScript } from '../../workflow/workflow-records.ts'
import { shortHash, slug, withSuffix } from './slug.ts'

/** Returns a package id made from the package's title. */

export function packageIdFromTitle(title: unknown): string {
  const base = slug(title).replace(/(_?(package|包))+$/i, '')
  return slug(`${base.replace(/^_+|_+$/g, '') || 'live_preset'}_package`)
}

export interface PackageDefaults {
  /** `title` and `packageId` are empty if the user isn't signed in. */
  readonly title: string
  readonly packageId: string
}

/** Returns the defaults for the creator's package. Each account has a single package that gets new versions. */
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

/** Returns an id that isn't in `usedIds`, and adds it there. */
export function uniqueLivePresetId(wanted: unknown, usedIds: Set<string>): string {
  const base = slug(wanted)
  let id = base
  for (let number = 2; usedIds.has(id) || isDeviceName(id); number += 1) id = withSuffix(base, `_${number}`)
  usedIds.add(id)
  return id
}

/** Returns true for names that Windows reserves for devices, since presets are stored as files with their ids. */
function isDeviceName(id: string): boolean {
  return /^(con|prn|aux|nul|com\d|lpt\d)$/.test(id)
}

/** Returns the next version, or 1.0.0 if the previous one doesn't have three numbers. */
export function nextLivePresetPackageVersion(previous: unknown): string {
  const [, major = '', minor = '', patch = ''] = /^(\d+)\.(\d+)\.(\d+)$/.exec(trimmedText(previous)) ?? []
  return major ? `${BigInt(major)}.${BigInt(minor)}.${BigInt(patch) + 1n}` : '1.0.0'
}

export function livePresetWorkflowDisplayName({ name }: Partial<Pick<WorkflowScript, 'name'>>): string {
  return cleanLivePresetWorkflowName(name ?? '') || name || 'Live preset'
}
