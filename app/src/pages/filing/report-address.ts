import { addresses } from '../../config/addresses.ts'

/** Douyin's page for filing letters, and its list of earlier filings. */
export const REPORT_URL = `${addresses.filingOrigin}/v/copyright`
export const REPORT_LIST_URL = `${REPORT_URL}/list`
