import type { AccountProfile } from '../../../../shared/account.ts'
import { Generation } from '../../../../shared/async/generation.ts'
import { Modal } from '../../components/modal.ts'
import { features } from '../../config/features.ts'
import { apiService } from '../../services/api-service.ts'
import { i18n } from '../../services/i18n.ts'
import { reasonOf } from '../../services/user-language.ts'
import { clearProblems, refuseValue } from '../../utils/field-check.ts'
import { closeToasts, showError, showSuccess, showWarning } from '../../utils/toast.ts'
import { drawAccountEntry } from './account-entry.ts'
import { type AccountMessage, accountWindow } from './account-window.ts'
import type { AuthDraft } from './auth-forms.ts'
import { SignIn } from './sign-in.ts'
import './account.css'

export interface AccountOpening {
  /** Explains to the user why the window has opened by itself. */
  readonly message?: string
  readonly reason?: string
  /** `login` or `auth` when the user must sign in. */
  readonly reasonType?: string
  readonly type?: string
}

declare global {
  interface WindowEventMap {
    /** Sent whenever the account service has answered, even if the profile is the same. */
    'account-profile-changed': CustomEvent<{
      readonly profile: AccountProfile | null
      readonly previousProfile: AccountProfile | null
      /** `logout` when the user has signed out. */
      readonly reason: string
    }>
  }
}

const halfAnHour = 30 * 60_000
/** Milliseconds until a failed request is repeated while no profile is known, as after a start without a network. */
const retryMs = 60_000

/** Holds the profile of the signed-in user, and shows the account window. */
export class AccountPage {
  initialized = false
  /** Null when no user is signed in. */
  profile: AccountProfile | null = null
  refreshTimer: ReturnType<typeof setInterval> | undefined
  /** Why the user should sign in, in the words of the page that has opened the window. */
  loginReason = ''
  message: AccountMessage | null = null
  readonly signIn = new SignIn({
    redraw: () => this.renderModal(),
    focusFirstEmptyField: () => this.focusFirstEmptyField(),
    refuse: (member, reason) => this.#refuse(member, reason),
    setProfile: profile => this.setProfile(profile),
    showInlineError: text => this.showInlineError(text),
    clearAuthMessages: () => this.clearAuthMessages(),
  })
  #modal: Modal<void> | undefined
  #isEscaped = false
  /** Discards answers to profile requests that were sent before the user signed in or out. */
  readonly #status = new Generation()
  #retryTimer: ReturnType<typeof setTimeout> | undefined

  /** Element of the account window with its backdrop. Null before the window is first opened. */
  get overlay(): HTMLElement | null {
    return this.#modal?.element ?? null
  }

  init(): void {
    if (this.initialized) return
    this.initialized = true
    if (!features.isEnabled('showAccountEntry')) return
    document.getElementById('btn-account-entry')?.addEventListener('click', () => this.open())
    this.updateEntry()
    void this.refresh({ silent: true })
    this.refreshTimer = setInterval(() => this.refresh({ silent: true }), halfAnHour)
  }

  async open({ message, reason, reasonType, type }: AccountOpening = {}): Promise<void> {
    if (!features.isEnabled('showAccountEntry')) return
    // The user may be signed in, but the service couldn't be asked
    if (this.#retryTimer) void this.refresh()
    const text = (message || reason || '').trim()
    this.loginReason = this.isLoginReason((reasonType || type || '').trim(), text) ? text : ''
    const isBack = this.#isEscaped && this.signIn.isCodeOpen
    if (!isBack) this.signIn.clearAuthFlowState()
    this.#isEscaped = false
    if (this.loginReason) this.message = { text: this.loginReason, look: 'is-warning' }
    this.#modal ??= new AccountModal(this, () => (this.#isEscaped = true))
    void this.#modal.open()
    // Put the caret into the code field, so that the user doesn't type the code over the email address. The window
    // itself takes the focus first
    if (isBack) setTimeout(() => this.focusFirstEmptyField(), 20)
  }

  close(): void {
    this.#modal?.close()
  }

  /** Asks the service for the profile. The user stays signed in when the service can't be reached. */
  async refresh({ silent = false }: { readonly silent?: boolean } = {}): Promise<void> {
    const run = this.#status.begin()
    if (!silent) this.clearAuthMessages()
    const answer = await apiService.accountMe()
    if (!run.current) return
    clearTimeout(this.#retryTimer)
    this.#retryTimer = undefined
    if (answer.success) this.setProfile(answer.profile ?? null)
    else if (!this.profile) this.#retryTimer = setTimeout(() => this.refresh({ silent: true }), retryMs)
    this.renderModal()
    if (silent) return
    if (answer.success) showSuccess(i18n.t('account.refreshed'))
    else this.showInlineError(reasonOf(answer) || i18n.t('account.notRefreshed'))
  }

  async logout(): Promise<void> {
    this.clearAuthMessages()
    const answer = await apiService.accountLogout()
    if (!answer.success) return this.showInlineError(reasonOf(answer) || i18n.t('account.notSignedOut'))
    this.setProfile(null, { reason: 'logout' })
    this.renderModal()
  }

  setProfile(profile: AccountProfile | null, { reason = '' }: { readonly reason?: string } = {}): void {
    this.#status.cancel()
    const previousProfile = this.profile
    this.profile = profile
    // Clear the forms only when the user was signed in: otherwise they may be typing
    if (previousProfile && !profile) this.signIn.clearAuthFlowState()
    this.updateEntry()
    const detail = { profile, previousProfile, reason }
    window.dispatchEvent(new CustomEvent('account-profile-changed', { detail }))
  }

  updateEntry(): void {
    drawAccountEntry(this.profile)
  }

  renderModal(): void {
    this.#modal?.redraw()
  }

  focusFirstEmptyField(): void {
    const fields = this.overlay?.querySelectorAll<HTMLInputElement>('.account-auth .input') ?? []
    const empty = [...fields].find(({ value }) => value === '')
    empty?.focus()
  }

  #refuse(member: keyof AuthDraft, reason: string): void {
    const field = this.overlay?.querySelector<HTMLInputElement>(`.account-auth [data-member="${member}"]`)
    if (field) refuseValue(field, reason)
    else showWarning(reason)
  }

  isLoginReason(type: string, message: string): boolean {
    return ['login', 'auth'].includes(type.toLowerCase()) || message.includes('登录')
  }

  showInlineError(message: string): void {
    const text = this.localizedError(message)
    this.message = { text, look: 'is-error' }
    this.renderModal()
    showError(text)
  }

  clearAuthMessages(): void {
    if (this.overlay) clearProblems(this.overlay)
    if (this.message) closeToasts(this.message.text)
    this.message = null
    this.renderModal()
  }

  localizedError(message: string): string {
    const text = message.trim()
    if (/invalid/i.test(text) && /password/i.test(text)) return i18n.t('account.errors.invalidCredentials')
    return text || i18n.t('account.errors.operationFailed')
  }
}

/** The account window. Keeps a form that waits for a code after Escape, which is easily pressed by accident. */
class AccountModal extends Modal<void> {
  readonly #onEscape: () => void

  constructor(page: AccountPage, onEscape: () => void) {
    super({ className: 'account-modal-overlay', content: () => accountWindow(page) })
    this.#onEscape = onEscape
  }

  override escape(): void {
    this.#onEscape()
    super.escape()
  }
}

export const accountPage = new AccountPage()
Object.assign(globalThis, { AccountPage, accountPage })
