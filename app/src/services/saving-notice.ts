import { openToast, showError } from '../utils/toast.ts'
import { i18n } from './i18n.ts'
import { onSavingState, type SavingState } from './settings-file.ts'

const textOf: Readonly<Record<SavingState, string>> = {
  works: 'saving.works',
  'disk full': 'saving.diskFull',
  fails: 'saving.fails',
  lost: 'saving.lost',
}

let closeNotice = () => {}

onSavingState(state => {
  const text = i18n.t(textOf[state])
  if (state === 'lost') return showError(text)
  closeNotice()
  closeNotice = openToast(text, state === 'works' ? 'success' : 'error')
})
