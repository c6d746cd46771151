import { i18n } from '../../../services/i18n.ts'
import { canPublish } from '../workflow/share.ts'

export type PublishDecision =
  { readonly allowed: true; readonly message?: undefined } | { readonly allowed: false; readonly message: string }

export function checkCreatorPublishAllowed(): PublishDecision {
  return canPublish() ? { allowed: true } : { allowed: false, message: i18n.t('publish.refused') }
}
