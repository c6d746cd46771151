import { features } from '../../../config/features.ts'
import { i18n } from '../../../services/i18n.ts'
import { isCreator } from '../../account/signed-in.ts'

export type PublishDecision =
  { readonly allowed: true; readonly message?: undefined } | { readonly allowed: false; readonly message: string }

export function checkCreatorPublishAllowed(): PublishDecision {
  return canPublish() ? { allowed: true } : { allowed: false, message: i18n.t('publish.refused') }
}

/** Returns true if the user can publish presets: only creators can, in the Chinese edition. */
export function canPublish(): boolean {
  return !features.isGlobal() && isCreator()
}
