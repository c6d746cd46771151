const key = 'douyin_report_auto_submit'

/** Whether the assistant clicks the last button itself, which it does unless the user has said no. */
export function readAutoSubmit(): boolean {
  try {
    return localStorage.getItem(key) !== '0'
  } catch {
    return true
  }
}

export function storeAutoSubmit(isOn: boolean): void {
  try {
    localStorage.setItem(key, isOn ? '1' : '0')
  } catch {
    // it holds until the launcher ends
  }
}
