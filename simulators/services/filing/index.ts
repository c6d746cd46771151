import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { makeCertificate } from './certificate.ts'
import { Site } from './site.ts'

/**
 * Starts the platform's web page for filing letters. Uses TLS, since the launcher simulates clicks only on such pages.
 */
export async function startFilingSite() {
  const { cert, key, fingerprint } = makeCertificate()
  const folder = mkdtempSync(path.join(os.tmpdir(), 'filing-site-'))
  const certificateFile = path.join(folder, 'certificate.pem')
  writeFileSync(certificateFile, cert)

  const site = new Site()
  const server = createServer({ cert, key }, (request, response) => {
    site.answer(request, response).catch(error => {
      console.error('[filing]', error)
      response.destroy()
    })
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const origin = `https://127.0.0.1:${(server.address() as AddressInfo).port}`
  return {
    origin,
    site,
    /** Makes the browser and the main process accept the site's certificate. */
    environment: {
      LAUNCHER_BROWSER_FLAGS: `--ignore-certificate-errors-spki-list=${fingerprint} --test-type`,
      NODE_EXTRA_CA_CERTS: certificateFile,
    },
    async stop() {
      server.closeAllConnections()
      await new Promise(resolve => server.close(resolve))
      rmSync(folder, { recursive: true, force: true })
    },
  }
}
