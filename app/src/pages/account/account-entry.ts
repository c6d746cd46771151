/*
 * Draws the account button from the profile, or a general label when it is null, and picks the
 * name that the account window shows too.
 */
import { html, render } from 'lit-html'
import type { AccountProfile } from '../../../../shared/account.ts'
import { i18n } from '../../services/i18n.ts'

/** Renders the account button under the product's name. */
export function drawAccountEntry(profile: AccountProfile | null): void {
  const entry = document.getElementById('btn-account-entry')
  if (!entry) return
  const name = nameOf(profile)
  const mail = profile?.user?.mail || i18n.t('account.entrySignedIn')
  entry.classList.toggle('signed-in', profile !== null)
  entry.title = profile ? `${name}\n${mail}` : ''
  render(
    profile ? html`<span>${name}</span><span class="account-entry-mail">${mail}</span>` : i18n.t('account.entry'),
    entry,
  )
}

export function nameOf(profile: AccountProfile | null): string {
  // An empty username also falls through to the mail address, as || skips empty strings.
  return profile?.user?.username || profile?.user?.mail || i18n.t('account.signedIn')
}
