import type { AccountProfile, CodeSent, Mail } from '../../../../shared/account.ts'
import type { Answer, Refused } from '../../../../shared/results.ts'
import { apiService } from '../../services/api-service.ts'
import { i18n } from '../../services/i18n.ts'
import { reasonOf } from '../../services/user-language.ts'
import { showSuccess } from '../../utils/toast.ts'
import type { AuthDraft, AuthMode, AuthStep } from './auth-forms.ts'

/** The window that shows the forms. */
export interface SignInOwner {
  redraw(): void
  /** Called after another form was shown. */
  focusFirstEmptyField(): void
  /** Shows an error message beside a field. */
  refuse(member: keyof AuthDraft, reason: string): void
  setProfile(profile: AccountProfile): void
  showInlineError(message: string): void
  clearAuthMessages(): void
}

const emptyDraft: AuthDraft = { mail: '', password: '', confirm: '', newPassword: '', code: '' }
const stepsThatSpendCode: readonly AuthStep[] = [
  'verifyLoginCode',
  'verifyRegisterCode',
  'verifyPasswordReset',
  'completePasswordReset',
]
const noTokens = { verifyToken: '', verifiedToken: '', resetVerifyToken: '', resetToken: '' }
/** For each form that takes a code: the form that sends it. */
const formBeforeCode: Partial<Record<AuthMode, AuthMode>> = {
  'register-code': 'register',
  'code-login-code': 'code-login',
  'reset-code': 'reset',
}

/** Signs the user in, creates accounts and resets passwords. The service's tokens are neither shown nor stored. */
export class SignIn {
  authMode: AuthMode = 'login'
  registerDraft: AuthDraft = emptyDraft
  /** Ids of the password fields whose text is visible. */
  shownPasswords: readonly string[] = []
  #tokens = noTokens
  #runningSteps: readonly AuthStep[] = []
  readonly #owner: SignInOwner

  constructor(owner: SignInOwner) {
    this.#owner = owner
  }

  /** True while a code is being sent or wasn't used yet. */
  get isCodeOpen(): boolean {
    return this.#runningSteps.length > 0 || Object.values(this.#tokens).some(token => token !== '')
  }

  isRunning(step: AuthStep): boolean {
    return this.#runningSteps.includes(step)
  }

  /** Runs a button's step. A second click sends the request again, unless the step uses up a code. */
  async run(step: AuthStep): Promise<void> {
    if (stepsThatSpendCode.includes(step) && this.isRunning(step)) return
    this.#owner.clearAuthMessages()
    this.#runningSteps = [...this.#runningSteps, step]
    this.#owner.redraw()
    await this[step]()
    this.#runningSteps = this.#runningSteps.toSpliced(this.#runningSteps.indexOf(step), 1)
    this.#owner.redraw()
  }

  /** Changes a field. If the email address changes, the user has to request a new code. */
  edit(member: keyof AuthDraft, text: string): void {
    this.registerDraft = { ...this.registerDraft, [member]: text }
    const before = formBeforeCode[this.authMode]
    if (member !== 'mail' || !before) return
    this.#tokens = noTokens
    this.authMode = before
    this.#owner.redraw()
  }

  togglePasswordField(id: string): void {
    const others = this.shownPasswords.filter(shown => shown !== id)
    this.shownPasswords = others.length < this.shownPasswords.length ? others : [...others, id]
    this.#owner.redraw()
  }

  /** Shows another form. Keeps the email address and the passwords, but no code that was sent. */
  switchAuthMode(mode: AuthMode): void {
    this.#tokens = noTokens
    this.#owner.clearAuthMessages()
    this.#show(mode)
  }

  /** Clears all fields and shows the login form. */
  clearAuthFlowState(): void {
    this.registerDraft = emptyDraft
    this.switchAuthMode('login')
  }

  async login(): Promise<void> {
    if (!this.#hasMail()) return
    const answer = await apiService.accountLogin({ mail: this.#mail, password: this.registerDraft.password })
    if (this.#isSuccess(answer, i18n.t('account.loginFailed')))
      this.#completeAuth(answer.profile, i18n.t('account.loginDone'))
  }

  async sendLoginCode(): Promise<void> {
    if (!this.#hasMail()) return
    const answer = await this.#sendCode(address => apiService.accountEmailLoginInit(address))
    if (!answer || !this.#isSuccess(answer, i18n.t('account.codeNotSent'))) return
    this.#tokens = { ...noTokens, verifyToken: answer.verify_token }
    this.#show('code-login-code')
    showSuccess(i18n.t('account.loginCodeSent'))
  }

  async verifyLoginCode(): Promise<void> {
    const { verifyToken } = this.#tokens
    if (!this.#hasCode(verifyToken)) return
    const answer = await apiService.accountEmailLoginVerify({ verify_token: verifyToken, code: this.#code })
    if (this.#isSuccess(answer, i18n.t('account.wrongCode')))
      this.#completeAuth(answer.profile, i18n.t('account.loginDone'))
  }

  async sendRegisterCode(): Promise<void> {
    if (!this.#hasMail() || !this.#hasNewPassword()) return
    const answer = await this.#sendCode(address => apiService.accountFastLoginInit(address))
    if (!answer || !this.#isSuccess(answer, i18n.t('account.codeNotSent'))) return
    this.#tokens = { ...noTokens, verifyToken: answer.verify_token }
    this.#show('register-code')
    showSuccess(i18n.t('account.registerCodeSent'))
  }

  /** Creates the account. Compares the passwords again, since the user can still edit them. */
  async verifyRegisterCode(): Promise<void> {
    if (!this.#hasNewPassword()) return
    const verified_token = this.#tokens.verifiedToken || (await this.#verifyAddress())
    if (!verified_token) return
    const made = await apiService.accountRegisterComplete({ verified_token, password: this.registerDraft.password })
    if (this.#isSuccess(made, i18n.t('account.registerFailed')))
      this.#completeAuth(made.profile, i18n.t('account.registered'))
  }

  /**
   * Verifies the email address and returns the token for a new account. Empty after a failure, or when the address
   * already has an account. The token is kept, since a code works only once.
   */
  async #verifyAddress(): Promise<string> {
    const { verifyToken: verify_token } = this.#tokens
    if (!this.#hasCode(verify_token)) return ''
    const answer = await apiService.accountFastLoginVerify({ verify_token, code: this.#code })
    if (!this.#isSuccess(answer, i18n.t('account.wrongCode'))) return ''
    if (answer.token !== undefined) {
      this.#completeAuth(answer.profile, i18n.t('account.knownMail'))
      return ''
    }
    // The user has changed the email address meanwhile
    if (verify_token !== this.#tokens.verifyToken) return ''
    if (!answer.verified_token) this.#owner.showInlineError(i18n.t('account.noProof'))
    this.#tokens = { ...this.#tokens, verifiedToken: answer.verified_token }
    return answer.verified_token
  }

  async sendPasswordResetCode(): Promise<void> {
    if (!this.#hasMail()) return
    const answer = await this.#sendCode(address => apiService.accountPasswordResetInit(address))
    if (!answer || !this.#isSuccess(answer, i18n.t('account.notSent'))) return
    this.#tokens = { ...noTokens, resetVerifyToken: answer.verify_token }
    this.#show('reset-code')
    showSuccess(i18n.t('account.resetCodeSent'))
  }

  async verifyPasswordReset(): Promise<void> {
    const { resetVerifyToken: verify_token } = this.#tokens
    if (!this.#hasCode(verify_token)) return
    const answer = await apiService.accountPasswordResetVerify({ verify_token, code: this.#code })
    if (!this.#isSuccess(answer, i18n.t('account.wrongCode')) || verify_token !== this.#tokens.resetVerifyToken) return
    this.#tokens = { ...this.#tokens, resetToken: answer.reset_token }
    this.#show('reset-password')
  }

  async completePasswordReset(): Promise<void> {
    const { newPassword, mail } = this.registerDraft
    const answer = await apiService.accountPasswordResetComplete({
      reset_token: this.#tokens.resetToken,
      password: newPassword,
    })
    if (!this.#isSuccess(answer, i18n.t('account.resetFailed'))) return
    showSuccess(i18n.t('account.passwordReplaced'))
    // Forget the old password, which doesn't work any more
    this.registerDraft = { ...emptyDraft, mail }
    this.switchAuthMode('login')
  }

  /** Sends a code. Null when the user has changed the email address meanwhile. */
  async #sendCode(send: (address: Mail) => Promise<CodeSent>): Promise<CodeSent | null> {
    const mail = this.#mail
    const answer = await send({ mail })
    return mail === this.#mail ? answer : null
  }

  get #mail(): string {
    return this.registerDraft.mail.trim()
  }

  get #code(): string {
    return this.registerDraft.code.trim()
  }

  #hasMail(): boolean {
    return validateMail(this.#mail) || this.#refuse('mail', i18n.t('account.wrongMail'))
  }

  #hasNewPassword(): boolean {
    const { password, confirm } = this.registerDraft
    if (password.length < 6) return this.#refuse('password', i18n.t('account.shortPassword'))
    return password === confirm || this.#refuse('confirm', i18n.t('account.passwordsDiffer'))
  }

  #hasCode(token: string): boolean {
    if (!token) return this.#refuse('code', i18n.t('account.noCodeSent'))
    return this.#code !== '' || this.#refuse('code', i18n.t('account.codeMissing'))
  }

  #refuse(member: keyof AuthDraft, reason: string): false {
    this.#owner.refuse(member, reason)
    return false
  }

  /** True for a successful answer. Otherwise shows why the step has failed, unless the user has signed in or out since. */
  #isSuccess<Given extends Answer>(answer: Given, fallback: string): answer is Exclude<Given, Refused> {
    if (!answer.success && answer.code !== 'SIGN_IN_REPLACED') {
      this.#owner.showInlineError(reasonOf(answer) || fallback)
    }
    return answer.success
  }

  #completeAuth(profile: AccountProfile, message: string): void {
    this.#owner.setProfile(profile)
    this.clearAuthFlowState()
    showSuccess(message)
  }

  #show(mode: AuthMode): void {
    this.authMode = mode
    this.shownPasswords = []
    this.registerDraft = { ...this.registerDraft, newPassword: '', code: '' }
    this.#owner.redraw()
    this.#owner.focusFirstEmptyField()
  }
}

export function validateMail(mail: string): boolean {
  return /^[\w.%+-]+@[A-Za-z0-9.-]+\.[A-Za-z]{2,}$/.test(mail)
}
