import { hideLoading, showLoading } from '../../utils/loading-overlay.ts'

/** Shows the loading overlay with this text until the work has succeeded or failed. */
export async function whileLoading<Result>(text: string, work: Promise<Result>): Promise<Result> {
  showLoading(text)
  try {
    return await work
  } finally {
    hideLoading()
  }
}
