import { showError, showSuccess } from '../utils/toast.ts'
import { i18n } from './i18n.ts'
import { onSavingState, type SavingState } from './settings-file.ts'

const textOf: Readonly<Record<SavingState, string>> = {
  works: 'saving.works',
  'disk full': 'saving.diskFull',
  fails: 'saving.fails',
  lost: 'saving.lost',
}

onSavingState(state => (state === 'works' ? showSuccess : showError)(i18n.t(textOf[state])))
