/*
 * Starts a local https server with a self-signed certificate, makes the launcher use it as its
 * account service, and logs in through it. The certificate is known to the launcher only through
 * SSL_CERT_FILE.
 */
import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import https from 'node:https'
import type { AddressInfo } from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { expect, test } from 'vitest'
import { startLauncher } from './launcher.ts'

test('a service is reached through a program that looks into https with an authority that only the system knows', async () => {
  const folder = mkdtempSync(path.join(os.tmpdir(), 'guarded-'))
  const [key, authority] = [path.join(folder, 'key.pem'), path.join(folder, 'authority.pem')]
  // The launcher connects by IP address, so the certificate must list that address as an
  // alternative name.
  const certificate = ['-subj', '/CN=Guard', '-addext', 'subjectAltName=IP:127.0.0.1', '-out', authority]
  const request = ['req', '-x509', '-newkey', 'rsa:2048', '-noenc', '-keyout', key, ...certificate]
  execFileSync('openssl', request, { stdio: 'ignore' })
  // Being self-signed, the same file serves as the server's certificate and as the authority.
  const guard = https.createServer({ key: readFileSync(key), cert: readFileSync(authority) }, (_, response) =>
    response.end('{"success": false, "error": "No such user"}'),
  )
  // Port 0 lets the system pick a free port, which is known only once the server listens.
  await once(guard.listen(0, '127.0.0.1'), 'listening')
  const { port } = guard.address() as AddressInfo
  const launcher = await startLauncher({
    env: { SSL_CERT_FILE: authority, QUOREL_ACCOUNT_SERVICE: `https://127.0.0.1:${port}` },
  })
  const answer = await launcher.evaluate(`launcher.accountLogin({ mail: 'a@b.example', password: 'secret' })`)
  // This error text comes from the server above, so seeing it proves that the connection was
  // accepted.
  expect(answer).toMatchObject({ success: false, error: 'No such user' })
  await launcher.close()
  guard.close()
  rmSync(folder, { recursive: true })
})
