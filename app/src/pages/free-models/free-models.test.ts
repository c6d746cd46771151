/*
 * Checks the pure parts of the free models: dates and countdown, fallbacks for absent fields,
 * progress text and the reading of cloud disk answers. Times and addresses are fixed here, so the
 * results depend neither on the clock nor on the configuration.
 */
import { expect, it, vi } from 'vitest'
import type { FreeModelDelivery } from '../../../../shared/free-models.ts'
import { useTexts } from '../../i18n/use-texts.ts'
import { campaignId, getCampaignStatus, getCountdown, getCoverUrl, priceText } from './campaign.ts'
import { downloadStats } from './download-stats.ts'
import {
  getExternalDownloadInfo,
  getExternalDownloadInstructions,
  isExternalDownloadResult,
} from './external-download.ts'

// Vitest moves this call above the imports, so campaign.ts already gets these addresses when it
// loads.
vi.mock('../../config/addresses.ts', () => ({
  addresses: { shopWebOrigin: 'https://shop.example', shopFileOrigin: 'https://files.example' },
}))

// Must finish before the cases run, because they compare with Chinese texts.
await useTexts('zh-CN')

/**
 * Has no time zone and is therefore local time, just like the end of the last day in campaign.ts.
 * The cases hold in any zone.
 */
const at = (time: string) => new Date(`2027-01-10T${time}`).getTime()

// From the 10th at 20:00:00 to the 13th at 23:59:59 are 75 full hours, which makes 3 days and 3
// hours. An unreadable day gives NaN, which fails both comparisons: active, but without a
// countdown.
it.each([
  ['days before', { free_until: '2027-01-13' }, '20:00:00', 'active', '剩余 3天3小时'],
  ['on the last day', { free_until: '2027-01-10' }, '20:30:00', 'active', '剩余 3小时'],
  ['in the last hour', { free_end_date: '2027-01-10' }, '23:30:00', 'active', '剩余 0小时'],
  ['on the next day', { free_until: '2027-01-09' }, '00:00:00', 'expired', ''],
  ['with a day that nobody can read', { free_until: 'soon' }, '12:00:00', 'active', ''],
])('counts the last free day as a whole: %s', (_case, campaign, time, status, countdown) => {
  expect(getCampaignStatus(campaign, at(time))).toBe(status)
  expect(getCountdown(campaign, at(time))).toBe(countdown)
})

it('takes what an older service calls otherwise, and what it leaves out from elsewhere', () => {
  expect(campaignId({ id: 7 })).toBe(7)
  expect(priceText({})).toBe('¥原价')
  expect(getCoverUrl({ cover_small_path: '/media/7.jpg', product_id: 7 })).toBe('https://shop.example/media/7.jpg')
  expect(getCoverUrl({ product_id: 7 })).toBe('https://files.example/webdata/products/7/cover.png')
})

// The first speed is exactly one megabyte, so it stays in KB/s. In the second case 5242880 /
// 2097152 is 2.5 seconds, rounded up to 3.
it.each([
  [{ downloaded: 5_242_880, total: 10_485_760, speed: 1_048_576 }, '5.00 / 10.00 MB | 1024.0 KB/s | 剩余 5秒'],
  [{ downloaded: 5_242_880, total: 10_485_760, speed: 2_097_152 }, '5.00 / 10.00 MB | 2.00 MB/s | 剩余 3秒'],
  [{ downloaded: 5_242_880, total: 10_485_760, speed: 0 }, ''],
])('tells how far a download is: %o', (progress, expected) => {
  expect(downloadStats({ type: 'progress', ...progress })).toBe(expected)
})

// The values are spread over three places: the link in download_info, code, provider and name in
// data, and the instructions in the error of the answer itself. The spaces around the link must
// go.
it('finds where the model waits, wherever the answer says it', () => {
  const told = { success: false, code: 'FREE_MODEL_EXTERNAL_DOWNLOAD', error: '请自行下载', provider: '' } as const
  const answer = {
    ...told,
    download_info: { download_url: ' https://disk.example/s/1 ' },
    data: { pwd: 'm0re', type: '百度网盘', name: 'Morel.zip' },
  } as FreeModelDelivery
  expect(isExternalDownloadResult(answer)).toBe(true)
  expect(getExternalDownloadInfo(answer)).toEqual({
    link: 'https://disk.example/s/1',
    extractCode: 'm0re',
    provider: '百度网盘',
    fileName: 'Morel.zip',
    instructions: '请自行下载',
  })
})

// Only a text that names both the launcher and a link or cloud disk is replaced. The last case
// mentions a cloud disk alone and is kept.
it.each([
  ['请在启动器中打开链接', '请复制链接到浏览器中打开并下载免费模型包。'],
  ['', '请复制链接到浏览器中打开并下载免费模型包。'],
  ['请用网盘客户端下载', '请用网盘客户端下载'],
])('tells people what to do, and leaves out what is meant for programs: %s', (instructions, shown) => {
  const info = getExternalDownloadInfo({ success: false, download_info: { instructions } })
  expect(getExternalDownloadInstructions(info)).toBe(shown)
})
