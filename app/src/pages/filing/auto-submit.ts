import { readStored, writeStored } from '../../services/stored-json.ts'

const key = 'douyin_report_auto_submit'

/** True when the assistant clicks the submit button itself, which is the default. */
export function readAutoSubmit(): boolean {
  return readStored(key) !== 0
}

export function storeAutoSubmit(isOn: boolean): void {
  writeStored(key, isOn ? 1 : 0)
}
