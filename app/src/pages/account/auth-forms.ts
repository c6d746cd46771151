/** Forms of the account window: each way to sign in, and each of its steps. */
export type AuthMode =
  'login' | 'register' | 'register-code' | 'code-login' | 'code-login-code' | 'reset' | 'reset-code' | 'reset-password'

/** What a button of the forms does when the user clicks it. */
export type AuthStep =
  | 'login'
  | 'sendRegisterCode'
  | 'verifyRegisterCode'
  | 'sendLoginCode'
  | 'verifyLoginCode'
  | 'sendPasswordResetCode'
  | 'verifyPasswordReset'
  | 'completePasswordReset'

/** Text that the user has entered. All forms share it. */
export interface AuthDraft {
  readonly mail: string
  readonly password: string
  /**
   * Must equal password both when the code is sent and when it is verified, as both stay editable
   * in between.
   */
  readonly confirm: string
  readonly newPassword: string
  /**
   * Emptied when the user switches to another way to sign in. Spaces around it are dropped before
   * it is sent.
   */
  readonly code: string
}

/**
 * One form as plain data. Its texts are translation keys, which the window resolves with i18n.t on
 * each drawing.
 */
export interface AuthForm {
  /** Illustration of the form: a password (`pass`), an emailed code (`letter`) or a new password (`key`). */
  readonly illustration: 'pass' | 'letter' | 'key'
  readonly hint: string
  /**
   * The order matters beyond looks: the caret goes to the first empty field, so with the address
   * filled in, code-login-code puts it into the code field.
   */
  readonly fields: readonly AuthField[]
  readonly action: AuthButton
  readonly ways: readonly AuthWay[]
}

export type AuthField =
  | { readonly kind: 'mail' | 'note'; readonly text: string }
  | {
      readonly kind: 'password'
      /**
       * Also the key by which SignIn knows that this password is shown.
       */
      readonly id: string
      readonly member: 'password' | 'confirm' | 'newPassword'
      readonly text: string
    }
  | { readonly kind: 'code'; readonly id: string; readonly text: string; readonly resend: AuthButton }

export interface AuthButton {
  readonly id: string
  readonly text: string
  readonly step: AuthStep
}

export interface AuthWay {
  readonly id: string
  readonly text: string
  readonly mode: AuthMode
}

/**
 * Has the same id as the main button of the login form, so that form must not list it among its
 * ways.
 */
const toLogin: AuthWay = { id: 'btn-account-login', text: 'account.passwordLogin', mode: 'login' }
const toRegister: AuthWay = { id: 'btn-account-register', text: 'account.register', mode: 'register' }
/**
 * Leads to the form that sends a code. No way leads straight to a form that waits for one.
 */
const toCodeLogin: AuthWay = { id: 'btn-account-code', text: 'account.codeLogin', mode: 'code-login' }
const toReset: AuthWay = { id: 'btn-account-reset', text: 'account.forgotPassword', mode: 'reset' }

/**
 * Stays editable in the forms that wait for a code. Changing it there makes the sent code unusable
 * and goes back a form, for example from register-code to register.
 */
const mail: AuthField = { kind: 'mail', text: 'account.mail' }
/**
 * Shown again in register-code, because the password is sent only after the code is verified, when
 * the account is made.
 */
const passwordToChoose: readonly AuthField[] = [
  { kind: 'password', id: 'account-password', member: 'password', text: 'account.passwordToChoose' },
  { kind: 'password', id: 'account-register-confirm', member: 'confirm', text: 'account.confirmPassword' },
]

/** Makes a field for an emailed code. The button with `resendId` sends another code. */
function codeField(id: string, text: string, resendId: string, step: AuthStep): AuthField {
  // The step is the one that sends a code, the same as on the main button of the form before, not
  // the one that verifies it.
  return { kind: 'code', id, text, resend: { id: resendId, text: 'account.resend', step } }
}

/**
 * The Record type makes the compiler demand a form for each mode. A successful step, not a way,
 * opens a form that waits for a code: sendPasswordResetCode leads from reset to reset-code. The
 * reset-password form has no address field, as completePasswordReset sends only the new password
 * and the token that verifyPasswordReset has received.
 */
export const authForms: Readonly<Record<AuthMode, AuthForm>> = {
  login: {
    illustration: 'pass',
    hint: 'account.hintLogin',
    fields: [mail, { kind: 'password', id: 'account-password', member: 'password', text: 'account.password' }],
    action: { id: 'btn-account-login', text: 'account.login', step: 'login' },
    ways: [toRegister, toCodeLogin, toReset],
  },
  register: {
    illustration: 'pass',
    hint: 'account.hintRegister',
    fields: [mail, ...passwordToChoose, { kind: 'note', text: 'account.noteRegister' }],
    action: { id: 'btn-account-register-send', text: 'account.sendCode', step: 'sendRegisterCode' },
    ways: [toLogin, toReset],
  },
  'register-code': {
    illustration: 'letter',
    hint: 'account.hintRegisterCode',
    fields: [
      mail,
      ...passwordToChoose,
      codeField('account-register-code', 'account.mailCode', 'btn-account-register-resend', 'sendRegisterCode'),
    ],
    action: { id: 'btn-account-register-verify', text: 'account.register', step: 'verifyRegisterCode' },
    ways: [toLogin, toCodeLogin, toReset],
  },
  'code-login': {
    illustration: 'pass',
    hint: 'account.hintCodeLogin',
    fields: [mail, { kind: 'note', text: 'account.noteCodeLogin' }],
    action: { id: 'btn-account-code-send', text: 'account.sendCode', step: 'sendLoginCode' },
    ways: [toLogin, toRegister, toReset],
  },
  'code-login-code': {
    illustration: 'letter',
    hint: 'account.hintCodeLoginCode',
    fields: [mail, codeField('account-code', 'account.mailCode', 'btn-account-code-resend', 'sendLoginCode')],
    action: { id: 'btn-account-code-verify', text: 'account.login', step: 'verifyLoginCode' },
    ways: [toLogin, toRegister, toReset],
  },
  reset: {
    illustration: 'key',
    hint: 'account.hintReset',
    fields: [mail, { kind: 'note', text: 'account.noteReset' }],
    action: { id: 'btn-account-reset-send', text: 'account.sendCode', step: 'sendPasswordResetCode' },
    ways: [toLogin, toRegister],
  },
  'reset-code': {
    illustration: 'letter',
    hint: 'account.hintReset',
    fields: [
      mail,
      codeField('account-reset-code', 'account.resetCode', 'btn-account-reset-send', 'sendPasswordResetCode'),
    ],
    action: { id: 'btn-account-reset-verify', text: 'account.verifyCode', step: 'verifyPasswordReset' },
    ways: [toLogin],
  },
  'reset-password': {
    illustration: 'key',
    hint: 'account.hintReset',
    fields: [{ kind: 'password', id: 'account-reset-password', member: 'newPassword', text: 'account.newPassword' }],
    action: { id: 'btn-account-reset-complete', text: 'account.resetPassword', step: 'completePasswordReset' },
    ways: [toLogin],
  },
}
