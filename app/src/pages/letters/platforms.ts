import { textOf } from '../../../../shared/records.ts'
import { letterForm } from './letter-form.ts'

/** True for Douyin, which requires a letter with the streamer's own ID. */
export function isDouyinPlatform(platform: unknown): boolean {
  return /抖音|douyin/i.test(textOf(platform))
}

/** True for platforms that require an authorisation letter, and for old letters, which name no platform. */
export function requiresAuthDocument(platform: unknown): boolean {
  const name = textOf(platform).trim().toLowerCase()
  return name === '' || isDouyinPlatform(name) || name.includes('tt语音') || ['tt', 'ttyuyin'].includes(name)
}

/** Returns the form's option for a stored platform. An unknown platform stays unchanged and selects no option. */
export function normalizePlatformOptionValue(value: unknown): string {
  const platform = textOf(value).trim()
  if (letterForm.PLATFORM_OPTIONS.some(option => option.value === platform)) return platform
  if (isDouyinPlatform(platform)) return letterForm.DEFAULT_APPLY_PLATFORM
  return new Map(Object.entries(letterForm.PLATFORM_CODE_ALIASES)).get(platform.toLowerCase()) ?? platform
}
