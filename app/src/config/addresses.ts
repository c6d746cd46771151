/** Addresses of the maker's services and the seller number. The build takes them from `LAUNCHER_ADDRESSES`, as JSON. */
export interface Addresses {
  /** Release repositories of the two editions: the API and the web pages of each. */
  readonly cnReleaseApi: string
  readonly cnReleasePages: string
  readonly globalReleaseApi: string
  readonly globalReleasePages: string
  readonly fileServerPrimary: string
  readonly fileServerFallback: string
  readonly sellerNumber: string
  /** The maker's web shop, and the server for its images, videos and files. */
  readonly shopWebOrigin: string
  readonly shopFileOrigin: string
  /** Page that plays a video of a video site. `bvid` in its query names the video. */
  readonly videoPlayer: string
  /** The maker's shops on two marketplaces outside China. */
  readonly boothShop: string
  readonly etsyShop: string
  /** Guides to the global edition. The guide to the Chinese edition is in the web shop. */
  readonly englishGuide: string
  readonly japaneseGuide: string
  /** Douyin's website on which streamers file their letters. */
  readonly filingOrigin: string
  /** Guides: how to file a letter by hand, and how to use a model in Douyin's own program. */
  readonly filingGuide: string
  readonly companionGuide: string
  /** Image that shows streamers where to find their ID. */
  readonly streamerIdPicture: string
}

declare const BUILD_ADDRESSES: Partial<Addresses> | undefined

/** `.invalid` domains never resolve, so a build without settings can't contact a stranger's server. */
const placeholders: Addresses = {
  cnReleaseApi: 'https://gitee.invalid/api/v5/repos/launcher/launcher',
  cnReleasePages: 'https://gitee.invalid/launcher/launcher',
  globalReleaseApi: 'https://github.invalid/repos/launcher/launcher',
  globalReleasePages: 'https://github.invalid/launcher/launcher',
  fileServerPrimary: 'https://files.invalid/files',
  fileServerFallback: 'https://business.invalid/api/v1/file-station/download',
  sellerNumber: '0',
  shopWebOrigin: 'https://shop.invalid',
  shopFileOrigin: 'https://shop-files.invalid',
  videoPlayer: 'https://player.invalid/player.html',
  boothShop: 'https://booth.invalid/',
  etsyShop: 'https://etsy.invalid/',
  englishGuide: 'https://guide.invalid/en',
  japaneseGuide: 'https://guide.invalid/ja',
  filingOrigin: 'https://filing.invalid',
  filingGuide: 'https://guide.invalid/filing',
  companionGuide: 'https://guide.invalid/companion',
  streamerIdPicture: 'https://guide.invalid/streamer-id.png',
}

export const addresses: Addresses = {
  ...placeholders,
  ...(typeof BUILD_ADDRESSES === 'undefined' ? {} : BUILD_ADDRESSES),
}

/** False for an address that is missing in this build's settings. */
export function isSet(address: string): boolean {
  return URL.canParse(address) && !new URL(address).hostname.endsWith('.invalid')
}
