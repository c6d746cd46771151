import { readStored, writeStored } from '../../services/stored-json.ts'

const key = 'douyin_report_auto_submit'

/** Whether the assistant clicks the last button itself, which it does unless the user has said no. */
export function readAutoSubmit(): boolean {
  return readStored(key) !== 0
}

export function storeAutoSubmit(isOn: boolean): void {
  writeStored(key, isOn ? 1 : 0)
}
