import { apiService } from '../services/api-service.ts'

let connection: { isConnected: boolean } | undefined

/** Follows whether VTube Studio is connected. Call this before a show begins: the page is only told of changes. */
export function vtsConnection(): { readonly isConnected: boolean } {
  if (connection) return connection
  const followed = { isConnected: true }
  apiService.onVtsChange(({ isConnected }) => {
    followed.isConnected = isConnected
  })
  connection = followed
  return followed
}
