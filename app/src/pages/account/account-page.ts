import type { AccountProfile } from '../../../../shared/account.ts'
import { Generation } from '../../../../shared/async/generation.ts'
import { Modal } from '../../components/modal.ts'
import { features } from '../../config/features.ts'
import { apiService } from '../../services/api-service.ts'
import { i18n } from '../../services/i18n.ts'
import { reasonOf } from '../../services/user-language.ts'
import { forgetFaults, refuseValue } from '../../utils/field-check.ts'
import { closeToasts, showError, showSuccess, showWarning } from '../../utils/toast.ts'
import { drawAccountEntry } from './account-entry.ts'
import { type AccountMessage, accountWindow } from './account-window.ts'
import type { AuthDraft } from './auth-forms.ts'
import { SignIn } from './sign-in.ts'
import './account.css'

export interface AccountOpening {
  /** Why the window opens by itself. */
  readonly message?: string
  readonly reason?: string
  /** `login` or `auth` when an account is needed. */
  readonly reasonType?: string
  readonly type?: string
}

declare global {
  interface WindowEventMap {
    /** Also sent when the service has only been asked again. */
    'account-profile-changed': CustomEvent<{
      readonly profile: AccountProfile | null
      readonly previousProfile: AccountProfile | null
      /** `logout` when the user has signed out. */
      readonly reason: string
    }>
  }
}

const halfAnHour = 30 * 60_000

/** Who is signed in, as far as the page knows, and the window for signing in and out. */
export class AccountPage {
  initialized = false
  /** Null while nobody is signed in. */
  profile: AccountProfile | null = null
  refreshTimer: ReturnType<typeof setInterval> | undefined
  /** What a page said that needs an account. */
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
  /** What the service says about the time before a sign-in is out of date after it. */
  readonly #status = new Generation()

  /** The window with what lies behind it; null until it has been opened. */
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
    const text = (message || reason || '').trim()
    this.loginReason = this.isLoginReason((reasonType || type || '').trim(), text) ? text : ''
    this.signIn.clearAuthFlowState()
    if (this.loginReason) this.message = { text: this.loginReason, look: 'is-warning' }
    this.#modal ??= new Modal({ className: 'account-modal-overlay', content: () => accountWindow(this) })
    void this.#modal.open()
  }

  close(): void {
    this.#modal?.close()
  }

  /** Only the service itself signs somebody out. When it cannot be asked, all stays as it was. */
  async refresh({ silent = false }: { readonly silent?: boolean } = {}): Promise<void> {
    const run = this.#status.begin()
    if (!silent) this.clearAuthMessages()
    const answer = await apiService.accountMe()
    if (!run.current) return
    if (answer.success) this.setProfile(answer.profile ?? null)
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
    // Whoever is still signing in keeps what they have typed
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
    if (this.overlay) forgetFaults(this.overlay)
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

export const accountPage = new AccountPage()
Object.assign(globalThis, { AccountPage, accountPage })
