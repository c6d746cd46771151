import { showError, showSuccess } from '../utils/toast.ts'
import { i18n } from './i18n.ts'
import { onSavingState } from './settings-file.ts'

onSavingState(state => {
  if (state === 'works') showSuccess(i18n.t('saving.works'))
  else showError(i18n.t(state === 'disk full' ? 'saving.diskFull' : 'saving.fails'))
})
