import { addresses } from '../../config/addresses.ts'

/** Where letters are filed, and where the user sees what came of them. */
export const REPORT_URL = `${addresses.filingOrigin}/v/copyright`
export const REPORT_LIST_URL = `${REPORT_URL}/list`
