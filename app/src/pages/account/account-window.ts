/*
 * Builds the account window as a lit-html template from the state of the account page, and keeps
 * no state of its own. A known profile leads to the signed-in view; without one, the sign-in mode
 * picks a form description, from which the fields and buttons are drawn. Typed text goes to the
 * draft of the sign-in object, and clicks go to its steps or to the page, so their effect shows
 * when the window is drawn again.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import type { AccountProfile } from '../../../../shared/account.ts'
import { icon } from '../../components/icon.ts'
import { i18n } from '../../services/i18n.ts'
import { nameOf } from './account-entry.ts'
import { type AuthButton, type AuthField, type AuthForm, authForms } from './auth-forms.ts'
import type { SignIn } from './sign-in.ts'

export interface AccountMessage {
  readonly text: string
  /**
   * Also the CSS class of the line, and it decides where the sign-in form puts the message.
   */
  readonly look: 'is-error' | 'is-warning'
}

/**
 * AccountPage fits this shape and passes itself, so each drawing reads the page's current values.
 */
export interface AccountWindow {
  readonly profile: AccountProfile | null
  readonly loginReason: string
  readonly message: AccountMessage | null
  readonly signIn: SignIn
  close(): void
  refresh(): Promise<void>
  logout(): Promise<void>
}

export function accountWindow(account: AccountWindow): TemplateResult {
  const { profile, signIn } = account
  // Looked up even when a profile is known, but used only without one: mode reset then gives
  // assets/account-key.svg, while a profile gives assets/account-member.svg.
  const form = authForms[signIn.authMode]
  return html`
    <div class="dialog account-modal" tabindex="-1">
      <img src="assets/account-${profile ? 'member' : form.illustration}.svg" alt="">
      <div class="account-body">
        <header>
          <h2 class="dialog-title">${i18n.t('account.title')}</h2>
          <button class="btn btn-ghost dialog-close" id="btn-account-close" type="button"
            title=${i18n.t('dialog.close')} @click=${() => account.close()}>×</button>
        </header>
        ${profile ? signedInView(account, profile) : signInForm(account, form)}
      </div>
    </div>
  `
}

function signedInView(account: AccountWindow, profile: AccountProfile): TemplateResult {
  return html`
    <section class="account-status">
      <h3>${nameOf(profile)}</h3>
      <p class="dialog-message">${profile.user?.mail}</p>
      <span class="badge">${i18n.t(profile.user?.is_creator ? 'account.creator' : 'account.ordinaryUser')}</span>
      <div class="dialog-buttons">
        <button class="btn" id="btn-account-refresh-modal" type="button" @click=${() => account.refresh()}>
          ${i18n.t('account.refresh')}
        </button>
        <button class="btn btn-ghost" id="btn-account-logout" type="button" @click=${() => account.logout()}>
          ${i18n.t('account.logout')}
        </button>
      </div>
      ${messageLine('account-message', 'status', account.message)}
    </section>
  `
}

function signInForm({ signIn, message, loginReason }: AccountWindow, form: AuthForm): TemplateResult {
  // An error goes to the alert line under the buttons, another message to the status line above
  // the form. Both lines stay in place when empty, so that a screen reader notices new text in
  // them.
  const isError = message?.look === 'is-error'
  // Enter and the main button both submit, and preventDefault keeps the browser from loading a new
  // page. novalidate turns off the browser's own checks, so bad input reaches the step. aria-busy
  // only marks the button: a second click still calls signIn.run.
  return html`
    ${loginReason ? reasonBanner(loginReason) : nothing}
    ${messageLine('account-message', 'status', isError ? null : message)}
    <form class="account-auth" novalidate @submit=${(event: Event) => {
      event.preventDefault()
      void signIn.run(form.action.step)
    }}>
      <h3>${i18n.t('account.loginOrRegister')}</h3>
      <p class="dialog-message">${i18n.t(form.hint)}</p>
      <div class="field-stack">${form.fields.map(field => html`<div>${fieldOf(signIn, field)}</div>`)}</div>
      <button class="btn btn-primary btn-lg" id=${form.action.id} type="submit"
        aria-busy=${signIn.isRunning(form.action.step)}>${i18n.t(form.action.text)}</button>
      <div class="account-ways">
        ${form.ways.map(
          ({ id, text, mode }) => html`
            <button class="btn btn-ghost" id=${id} type="button"
              @click=${() => signIn.switchAuthMode(mode)}>${i18n.t(text)}</button>
          `,
        )}
      </div>
      ${messageLine('account-auth-message', 'alert', isError ? message : null)}
    </form>
  `
}

function reasonBanner(reason: string): TemplateResult {
  return html`
    <div class="account-reason" role="alert">
      <span class="icon" aria-hidden="true">${i18n.t('account.title')}</span>
      <div><strong>${i18n.t('account.pleaseSignIn')}</strong>${reason}</div>
    </div>
  `
}

function messageLine(id: string, role: 'alert' | 'status', message: AccountMessage | null): TemplateResult {
  return html`<p class="account-message ${message?.look ?? ''}" id=${id} role=${role}>${message?.text}</p>`
}

function fieldOf(signIn: SignIn, field: AuthField): TemplateResult {
  const text = i18n.t(field.text)
  switch (field.kind) {
    case 'note':
      return html`<p class="field-hint">${text}</p>`
    case 'mail':
      // AccountPage finds a refused field by data-member, and the first empty one by the class
      // input. live compares with what the input really holds: if '' was drawn last, the user
      // types moon and the draft is then emptied, a plain binding would see '' twice and leave
      // moon there.
      return html`
        <input class="input" id="account-mail" data-member="mail" type="email" autocomplete="off" placeholder=${text} aria-label=${text}
          .value=${live(signIn.registerDraft.mail)} @input=${inputHandler(signIn, 'mail')}>
      `
    case 'code':
      return html`
        <input class="input" id=${field.id} data-member="code" inputmode="numeric" autocomplete="one-time-code" placeholder=${text}
          aria-label=${text} .value=${live(signIn.registerDraft.code)} @input=${inputHandler(signIn, 'code')}>
        ${resendButton(signIn, field.resend)}
      `
    case 'password':
      return passwordField(signIn, field, text)
  }
}

function passwordField(signIn: SignIn, { id, member }: AuthField & { kind: 'password' }, text: string): TemplateResult {
  // Keyed by field id, so the login and register forms share one setting for account-password.
  const isShown = signIn.shownPasswords.includes(id)
  // Names what a click will do, the opposite of the present state.
  const action = i18n.t(isShown ? 'account.hidePassword' : 'account.showPassword')
  return html`
    <input class="input" id=${id} data-member=${member} type=${isShown ? 'text' : 'password'} autocomplete="off" placeholder=${text}
      aria-label=${text} .value=${live(signIn.registerDraft[member])} @input=${inputHandler(signIn, member)}>
    <button class="btn btn-ghost btn-sm btn-icon" id="btn-${id}-toggle" type="button" title=${action}
      aria-label=${action} @click=${() => signIn.togglePasswordField(id)}>
      ${isShown ? icon('eye-off', '🙈') : icon('eye', '👁')}
    </button>
  `
}

/**
 * The type button keeps this click from submitting the form, which would run the verifying step
 * instead of sending another code.
 */
function resendButton(signIn: SignIn, { id, text, step }: AuthButton): TemplateResult {
  return html`
    <button class="btn btn-ghost btn-sm" id=${id} type="button" aria-busy=${signIn.isRunning(step)}
      @click=${() => signIn.run(step)}>${i18n.t(text)}</button>
  `
}

function inputHandler(signIn: SignIn, member: keyof SignIn['registerDraft']) {
  return (event: Event) => signIn.edit(member, (event.target as HTMLInputElement).value)
}
