/*
 * Asks the release service for a release, compares its version with the running one and keeps what
 * a download needs. A check fills the fields of the shared `updateChecker`, and
 * `downloadAndInstall` later reads the addresses and the version from there, not from the returned
 * result. So `init` has to come before a check, and a check before a download. A failed request
 * ends up in the result's `error`, whereas a download without addresses throws.
 */
import { isRecord, textOf, type UnknownRecord } from '../../../shared/records.ts'
import { errorText } from '../../../shared/results.ts'
import { compareVersions } from '../../../shared/versions.ts'
import type { UpdateDownloadResult } from '../../bridge/update.ts'
import { addresses } from '../config/addresses.ts'
import { features } from '../config/features.ts'
import { apiService } from '../services/api-service.ts'
import { i18n } from '../services/i18n.ts'
import { openExternalUrl } from '../utils/open-external-url.ts'
import { installerAddresses } from './release-notes.ts'

/**
 * `hasUpdate` is also false when the check failed or another one is still running; `error` then
 * says why.
 */
export interface UpdateCheckResult {
  readonly hasUpdate: boolean
  readonly currentVersion?: string
  readonly latestVersion?: string
  readonly downloadUrl?: string | null
  readonly downloadUrls?: readonly string[]
  readonly releaseNotes?: string
  readonly error?: string
}

/** Asks for the newest release of this edition, and stores the addresses of its installer. */
export class UpdateChecker {
  currentVersion = ''
  latestVersion = ''
  downloadUrl: string | null = null
  downloadUrls: readonly string[] = []
  releaseNotes = ''
  isChecking = false

  async init(): Promise<void> {
    // With 0.0.0 as a substitute, a release with a higher number still counts as new, so an
    // unreadable version doesn't hide updates.
    this.currentVersion = await apiService.getAppVersion().catch(error => {
      console.warn('[UpdateChecker]', error)
      return '0.0.0'
    })
  }

  async checkForUpdates(): Promise<UpdateCheckResult> {
    if (this.isChecking) return { hasUpdate: false, error: i18n.t('update.checkRunning') }
    const address = features.getFeatures().updateApiUrl
    if (!address) return { hasUpdate: false }
    this.isChecking = true
    try {
      // The `await` keeps a rejected request inside this `try`, and leaves `isChecking` set until
      // the answer is there.
      return this.#applyRelease(await latestRelease(address))
    } catch (error) {
      console.warn('[UpdateChecker]', address, error)
      return { hasUpdate: false, error: errorText(error) }
    } finally {
      this.isChecking = false
    }
  }

  /** Downloads and starts the installer that the last check has found. */
  async downloadAndInstall(): Promise<UpdateDownloadResult> {
    if (this.downloadUrls.length === 0) throw new Error(i18n.t('update.noAddress'))
    return apiService.downloadUpdate(
      this.downloadUrls,
      this.getReleasePageUrl(),
      features.isGlobal(),
      this.latestVersion,
    )
  }

  getReleasePageUrl(): string {
    return `${features.isCN() ? addresses.cnReleasePages : addresses.globalReleasePages}/releases`
  }

  openReleasePage(): void {
    void openExternalUrl(this.getReleasePageUrl())
  }

  #applyRelease(release: UnknownRecord): UpdateCheckResult {
    // Users find pre-releases on the release page themselves
    if (release.prerelease === true) return { hasUpdate: false }
    // A tag such as v2.1.0 becomes 2.1.0, and the release's name stands in for an empty tag. A
    // pre-release has returned before this, so the fields keep their earlier values.
    this.latestVersion = (textOf(release.tag_name) || textOf(release.name)).replace(/^v/, '')
    this.releaseNotes = textOf(release.body)
    this.downloadUrls = installerAddresses(release, features.getEdition())
    this.downloadUrl = this.downloadUrls[0] ?? null
    const { currentVersion, latestVersion, downloadUrl, downloadUrls, releaseNotes } = this
    // 1 means that the release is newer: 2.0.61 against 2.0.7 gives 1, because 61 and 7 are
    // compared as numbers. Equal and older releases are no update.
    const hasUpdate = compareVersions(latestVersion, currentVersion) === 1
    console.log('[UpdateChecker]', currentVersion, latestVersion, downloadUrls.length)
    return { hasUpdate, currentVersion, latestVersion, downloadUrl, downloadUrls, releaseNotes }
  }
}

async function latestRelease(address: string): Promise<UnknownRecord> {
  const answer = await apiService.officialReleaseList({ address })
  if (!answer.success) throw new Error(answer.error || answer.message)
  // Despite its plural name, `releases` must hold a single record. An empty list is refused here;
  // otherwise it would pass as a release without a version and be reported as nothing new.
  if (!isRecord(answer.releases)) throw new Error(i18n.t('update.releaseUnreadable'))
  return answer.releases
}

export const updateChecker = new UpdateChecker()

Object.assign(globalThis, { UpdateChecker, updateChecker })
