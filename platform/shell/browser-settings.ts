import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'

/** The page's own origin. The name can never resolve: only the main process answers for it. */
export const pageOrigin = 'https://launcher.invalid'

/** The launcher's own page, or a foreign site that it shows. */
export type BrowserPurpose = 'launcher' | 'site'

/** Flags that make a quiet application window of a browser. */
export function browserFlags(folder: string, purpose: BrowserPurpose): string[] {
  const isLauncher = purpose === 'launcher'
  return [
    `--user-data-dir=${folder}`,
    // without it a start opens the profile used last, which may be a view's
    '--profile-directory=Default',
    '--remote-debugging-pipe',
    ...quietFlags,
    ...noGpuFlags,
    ...(isLauncher ? launcherFlags : []),
    `--disable-features=${[...unwantedFeatures, ...(isLauncher ? [occlusion] : [])].join(',')}`,
    `--disk-cache-size=${64 * 1024 * 1024}`,
    '--site-per-process',
    '--class=launcher',
    ...(process.env.LAUNCHER_BROWSER_FLAGS?.split(' ') ?? []),
  ]
}

const quietFlags = [
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-default-apps',
  '--disable-sync',
  '--disable-extensions',
  '--disable-component-extensions-with-background-pages',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-domain-reliability',
  '--disable-client-side-phishing-detection',
  '--no-pings',
  '--disable-breakpad',
  '--disable-crash-reporter',
  '--metrics-recording-only',
  '--no-service-autorun',
  '--allow-browser-signin=false',
  `--component-updater=url-source=${pageOrigin}/none`,
  '--disable-search-engine-choice-screen',
  '--disable-prompt-on-repost',
  '--disable-hang-monitor',
  '--hide-crash-restore-bubble',
  '--disable-session-crashed-bubble',
  '--noerrdialogs',
  '--password-store=basic',
  '--use-mock-keychain',
]

const noGpuFlags = ['--disable-gpu', '--disable-gpu-compositing', '--disable-gpu-rasterization']

/** A site gets none of these: out of sight it shall rest, and play no sound that nobody asked for. */
const launcherFlags = [
  // The browser compiles every message to the page as a script. Its cache would keep the texts, and a panel that stays
  // open for days would run out of memory.
  '--js-flags=--no-compilation-cache',
  // The page polls while a game or the live scene covers it; browsers would slow it down to a beat a minute.
  '--disable-background-timer-throttling',
  '--disable-backgrounding-occluded-windows',
  '--disable-renderer-backgrounding',
  '--autoplay-policy=no-user-gesture-required',
]

/** How Windows' browsers notice that a window cannot be seen. */
const occlusion = 'CalculateNativeWinOcclusion'

const unwantedFeatures = [
  'Translate',
  'OptimizationHints',
  'OptimizationGuideModelDownloading',
  'MediaRouter',
  'DialMediaRouteProvider',
  'AutofillServerCommunication',
  'InterestFeedContentSuggestions',
  'CertificateTransparencyComponentUpdater',
  'GlobalMediaControls',
  'NetworkTimeServiceQuerying',
  'HttpsUpgrades',
  'HttpsFirstBalancedModeAutoEnable',
  'DestroyProfileOnBrowserClose',
  'msEdgeSidebarV2',
]

/** The browser reads these before its first start; afterwards the file is its own. */
export function writeFirstPreferences(folder: string): void {
  const file = path.join(folder, 'Default', 'Preferences')
  if (existsSync(file)) return
  mkdirSync(path.dirname(file), { recursive: true })
  writeFileSync(file, JSON.stringify(firstPreferences))
}

/** Without this permission every request of the page to a program on this computer hangs behind a question. */
const allowedForPage = { [`${pageOrigin}:443,*`]: { setting: 1 } }

const firstPreferences = {
  credentials_enable_service: false,
  credentials_enable_autosignin: false,
  profile: {
    password_manager_enabled: false,
    cookie_controls_mode: 0,
    default_content_setting_values: { notifications: 2 },
    content_settings: { exceptions: { loopback_network: allowedForPage, local_network_access: allowedForPage } },
  },
  translate: { enabled: false },
  autofill: { profile_enabled: false, credit_card_enabled: false },
  safebrowsing: { enabled: false },
  search: { suggest_enabled: false },
  signin: { allowed: false, allowed_on_next_startup: false },
  browser: { has_seen_welcome_page: true, show_home_button: false },
  alternate_error_pages: { enabled: false },
  net: { network_prediction_options: 2 },
  dns_prefetching: { enabled: false },
  bookmark_bar: { show_on_all_tabs: false },
  download_bubble: { partial_view_enabled: false },
  download: { prompt_for_download: true },
}
