import { isRecord, type UnknownRecord } from '../../shared/records.ts'

const mask = '***'

/** Names whose values never reach a log. */
function isSecretArgument(name: string): boolean {
  return /^code$|_code$|token|password|ticket|redirect_url/i.test(name)
}

/** The value of one backend argument as a log may show it. */
export function maskArgument(name: string, value: unknown): string {
  if (isSecretArgument(name)) return mask
  return name === 'opts_json' ? maskJson(String(value)) : String(value)
}

function maskJson(text: string): string {
  try {
    return JSON.stringify(maskMembers(JSON.parse(text)))
  } catch {
    return maskText(text)
  }
}

function maskMembers(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(maskMembers)
  if (!isRecord(value)) return value
  const masked: UnknownRecord = {}
  for (const [name, member] of Object.entries(value)) masked[name] = isSecretArgument(name) ? mask : maskMembers(member)
  return masked
}

const secretName = String.raw`[\w-]*(?:token|password|ticket|redirect_url)[\w-]*`
/** A record or list may hold secrets under any name, so the rest of its line goes. */
const plainOrNested = String.raw`[{[].*|[^\s,}\]]+`

/** Texts that a log can carry secrets in: JSON members, the same inside a text of JSON, addresses and log lines. */
const secrets = [
  new RegExp(String.raw`("${secretName}"\s*:\s*)(?:"(?:[^"\\]|\\.)*"?|${plainOrNested})`, 'gi'),
  new RegExp(String.raw`(\\"${secretName}\\"\s*:\s*)(?:\\"(?:[^"\\]|\\[^"])*(?:\\")?|${plainOrNested})`, 'gi'),
  new RegExp(String.raw`('${secretName}'\s*:\s*)(?:'(?:[^'\\]|\\.)*'?|${plainOrNested})`, 'gi'),
  new RegExp(String.raw`((?:^|[\s?&#;,("'])(?:${secretName}\s*[=:]|--${secretName}|code=)\s*)[^\s&;,"']+`, 'gim'),
]

/** Output and free text of the backend as a log may show it. Mask before cutting an excerpt. */
export function maskText(text: string): string {
  return secrets.reduce((masked, secret) => masked.replace(secret, `$1${mask}`), text)
}
