/*
 * Picks a group's display name: the translated label of its standard group, else its own name,
 * else a translated placeholder.
 */
import type { StyleCatalogGroup } from '../../../../bridge/control-panel.ts'
import { i18n } from '../../../services/i18n.ts'
import { standardKeyOf } from './style-record.ts'
import { standardGroupOf } from './style-tables.ts'

export function nameOfGroup(group: StyleCatalogGroup): string {
  const standard = standardGroupOf(standardKeyOf(group))
  return standard ? i18n.t(standard.label) : group.groupName || i18n.t('cp.modelStyles.unnamedGroup')
}
