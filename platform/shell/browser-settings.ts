import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'

/** The page's own origin. The name can never resolve: only the main process answers for it. */
export const pageOrigin = 'https://launcher.invalid'

/** The launcher's own page, or a foreign site that it shows. */
export type BrowserPurpose = 'launcher' | 'site'

/**
 * Flags that make a quiet application window of a browser. Together they must stay longer than 1,024 characters: Windows
 * would otherwise start this browser again, without us, after its own updates and restarts.
 */
export function browserFlags(folder: string, purpose: BrowserPurpose): string[] {
  const isLauncher = purpose === 'launcher'
  return [
    `--user-data-dir=${folder}`,
    '--profile-directory=Default', // whatever was last
    '--remote-debugging-pipe',
    ...startFlags,
    ...quietFlags,
    ...noGpuFlags,
    ...(isLauncher ? launcherFlags : []),
    `--disable-features=${[...unwantedFeatures, ...(isLauncher ? [occlusion] : [])].join(',')}`,
    `--disk-cache-size=${64 * 1024 * 1024}`,
    '--site-per-process', // foreign frames apart
    '--class=launcher', // name for X11
    ...(process.env.LAUNCHER_BROWSER_FLAGS?.split(' ') ?? []),
  ]
}

/** Without these the browser goes on as another process that has no pipe to us, or asks its user something first. */
const startFlags = [
  '--edge-skip-compat-layer-relaunch', // Edge after installers
  '--do-not-de-elevate', // started as administrator
  '--no-first-run', // no welcome page
  '--no-default-browser-check', // no such question
  '--disable-search-engine-choice-screen', // nor this one
  '--hide-crash-restore-bubble', // nor after crashes
  '--noerrdialogs', // no error boxes
  '--no-service-autorun', // no start by Windows
  '--password-store=basic', // no keyring's question
]

const quietFlags = [
  '--disable-field-trial-config', // no random experiments
  '--disable-default-apps', // no web store
  '--disable-sync', // no account needed
  '--allow-browser-signin=false', // nor offered
  '--disable-extensions', // also forced ones
  '--disable-component-extensions-with-background-pages', // built-in ones too
  '--disable-background-networking', // traffic of ours
  '--disable-component-update', // hundreds of megabytes
  `--component-updater=url-source=${pageOrigin}/none`, // where that fails
  '--disable-domain-reliability', // reports to Google
  '--disable-client-side-phishing-detection', // downloads its model
  '--no-pings', // links report nothing
  '--disable-breakpad', // no crash reports
  '--metrics-recording-only', // nor usage reports
  '--disable-prompt-on-repost', // reload without questions
  '--disable-hang-monitor', // we watch ourselves
]

/** Graphics drivers are the commonest reason for a window that stays black. */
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
  '--autoplay-policy=no-user-gesture-required', // music by plan
]

/** How Windows' browsers notice that a window cannot be seen. */
const occlusion = 'CalculateNativeWinOcclusion'

const unwantedFeatures = [
  'msRelaunchNoCompatLayer', // as `startFlags`, older Edge
  'AutoDeElevate', // the same, Chrome
  // In a new folder each of these asks Windows to confirm the user: that counts as a wrong password, and ten lock the
  // account.
  'AutofillAiWalletPrivatePasses',
  'AutofillAmbientAutofill',
  'msForceBrowserSignIn', // Windows account greeting
  'msImplicitSignin', // the same, silently
  'msEdgeSidebarV2', // no side bar
  'SpareRendererForSitePerProcess', // none kept ready
  'DestroyProfileOnBrowserClose', // crashes at close
  'Translate', // no such bar
  'GlobalMediaControls', // no media button
  'MediaRouter', // no firewall question
  'DialMediaRouteProvider', // the same
  'OptimizationHints', // downloads
  'OptimizationGuideModelDownloading', // larger downloads
  'AutofillServerCommunication', // forms stay here
  'NetworkTimeServiceQuerying', // needless traffic
  'HttpsUpgrades', // local http sites
  'HttpsFirstBalancedModeAutoEnable', // the same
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
