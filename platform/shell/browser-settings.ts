import { mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'

/** Origin of the launcher's page. Its domain can never resolve: only the main process answers requests to it. */
export const pageOrigin = 'https://launcher.invalid'

/** `launcher`: shows the launcher's own page. `site`: shows a foreign website. */
export type BrowserPurpose = 'launcher' | 'site'

/**
 * Returns flags that make the browser show a plain application window. Together they must be longer than 1,024
 * characters: otherwise Windows restarts the browser by itself after updates, out of our control.
 */
export function browserFlags(folder: string, purpose: BrowserPurpose): string[] {
  const isLauncher = purpose === 'launcher'
  return [
    `--user-data-dir=${folder}`,
    '--profile-directory=Default', // use this profile even if another one was used last
    '--remote-debugging-pipe',
    ...startFlags,
    ...quietFlags,
    ...noGpuFlags,
    ...(isLauncher ? launcherFlags : []),
    `--disable-features=${[...unwantedFeatures, ...(isLauncher ? [occlusion] : [])].join(',')}`,
    `--disk-cache-size=${64 * 1024 * 1024}`,
    '--site-per-process', // run foreign frames in processes of their own
    '--class=launcher', // class of the window on X11
    ...(process.env.LAUNCHER_BROWSER_FLAGS?.split(' ') ?? []),
  ]
}

/**
 * Without these flags the browser continues in another process, which has no pipe to the launcher, or asks the user a
 * question first.
 */
const startFlags = [
  '--edge-skip-compat-layer-relaunch', // don't let Edge restart itself after an installer
  '--do-not-de-elevate', // don't restart without administrator rights
  '--no-first-run', // show no welcome page
  '--no-default-browser-check', // don't ask to become the default browser
  '--disable-search-engine-choice-screen', // don't ask for a search engine
  '--hide-crash-restore-bubble', // don't offer to restore pages after a crash
  '--noerrdialogs', // show no error boxes
  '--no-service-autorun', // don't let Windows start the browser
  '--password-store=basic', // don't ask for the password of a keyring
]

const quietFlags = [
  '--disable-field-trial-config', // take part in no random experiments
  '--disable-default-apps', // install no default apps, such as the web store
  '--disable-sync', // don't sync with an account
  '--allow-browser-signin=false', // don't offer to sign in
  '--disable-extensions', // load no extensions, not even those that a policy forces
  '--disable-component-extensions-with-background-pages', // load no built-in extensions either
  '--disable-background-networking', // send no background requests
  '--disable-component-update', // don't download components of hundreds of megabytes
  `--component-updater=url-source=${pageOrigin}/none`, // the address leads nowhere, in case the flag above is ignored
  '--disable-domain-reliability', // send no reports to Google
  '--disable-client-side-phishing-detection', // don't download the model that detects phishing
  '--no-pings', // don't report clicks on links
  '--disable-breakpad', // send no crash reports
  '--metrics-recording-only', // send no usage reports
  '--disable-prompt-on-repost', // reload forms without asking
  '--disable-hang-monitor', // the launcher itself detects pages that hang
]

/** Renders without the graphics card: its drivers are the most common reason for a window that stays black. */
const noGpuFlags = ['--disable-gpu', '--disable-gpu-compositing', '--disable-gpu-rasterization']

/** Only for the launcher's own page. A foreign site should rest while it is out of sight, and play no sound unasked. */
const launcherFlags = [
  // The browser compiles every message to the page as a script. Its cache would keep the texts, and a panel that stays
  // open for days would run out of memory.
  '--js-flags=--no-compilation-cache',
  // The page must go on polling while a game or VTube Studio covers it. Browsers would slow its timers down to one call
  // a minute.
  '--disable-background-timer-throttling',
  '--disable-backgrounding-occluded-windows',
  '--disable-renderer-backgrounding',
  '--autoplay-policy=no-user-gesture-required', // workflows play music without a click
]

/** Feature by which browsers notice on Windows that a window is covered. */
const occlusion = 'CalculateNativeWinOcclusion'

const unwantedFeatures = [
  'msRelaunchNoCompatLayer', // restarts older versions of Edge after an installer
  'AutoDeElevate', // restarts Chrome without administrator rights
  // In a new profile, each of these two asks Windows to confirm the user's password. That counts as a wrong password,
  // and ten of them lock the account.
  'AutofillAiWalletPrivatePasses',
  'AutofillAmbientAutofill',
  'msForceBrowserSignIn', // greets the user with their Windows account
  'msImplicitSignin', // signs the user in silently
  'msEdgeSidebarV2', // shows a side bar
  'SpareRendererForSitePerProcess', // keeps a spare process ready
  'DestroyProfileOnBrowserClose', // crashes when the browser closes
  'Translate', // offers translations
  'GlobalMediaControls', // shows a media button
  'MediaRouter', // makes the Windows firewall ask the user
  'DialMediaRouteProvider', // makes the Windows firewall ask the user
  'OptimizationHints', // downloads data
  'OptimizationGuideModelDownloading', // downloads large models
  'AutofillServerCommunication', // sends data about forms to a server
  'NetworkTimeServiceQuerying', // asks a server for the time
  'HttpsUpgrades', // changes the addresses of local HTTP sites
  'HttpsFirstBalancedModeAutoEnable', // warns of local HTTP sites
]

/** Writes the settings with which a new profile starts. Once the browser has started, the file belongs to it. */
export function writeFirstPreferences(folder: string): void {
  const file = path.join(folder, 'Default', 'Preferences')
  mkdirSync(path.dirname(file), { recursive: true })
  try {
    writeFileSync(file, JSON.stringify(firstPreferences), { flag: 'wx' })
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
  }
}

/**
 * Without this permission, the page's requests to programs on this computer wait until the user has answered a
 * question.
 */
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
