import { isRecord, type UnknownRecord } from '../../shared/records.ts'

const mask = '***'

/** Parts of the names of masked values: these give access to something, or identify a person. */
const secretPart = [
  'token|password|captcha|ticket|redirect_url|pay_url|qrcode_url|download_?(?:url|link|info)|extract(?:ion)?_?code|instruction',
  'mail|user_?name|nickname|streamer|party_name|user_info|order_?(?:id|no|number)|trade_no',
].join('|')
/** Names that are masked only as a whole, since they are too short to search for in other names. */
const wholeSecretNames = 'url|link|pwd|tips|orders'
const secretArgument = new RegExp(`^(?:code|${wholeSecretNames})$|_code$|${secretPart}`, 'i')

/** True for arguments whose values must not be logged. */
function isSecretArgument(name: string): boolean {
  return secretArgument.test(name)
}

/** Masks secrets in the output of a command. The output of account commands is masked completely. */
export function maskOutput(command: string, text: string): string {
  return command.startsWith('account-') ? mask : maskText(text)
}

/** Returns an argument's value for the log, with secrets masked. Account commands are masked completely. */
export function maskArgument(command: string, name: string, value: unknown): string {
  if (command.startsWith('account-') || isSecretArgument(name)) return mask
  return typeof value === 'object' ? JSON.stringify(maskMembers(value)).slice(0, 1000) : String(value)
}

function maskMembers(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(maskMembers)
  if (!isRecord(value)) return value
  const masked: UnknownRecord = {}
  for (const [name, member] of Object.entries(value)) masked[name] = isSecretArgument(name) ? mask : maskMembers(member)
  return masked
}

/** Matches a secret name from its beginning only, since trying each of its letters would take too long. */
const secretName = String.raw`(?<![\w-])(?=[\w-]*(?:${secretPart})|-*(?:${wholeSecretNames})(?![\w-]))[\w-]+`
/** Matches a value. A record or list may contain secrets under any name, so it is masked to the end of its line. */
const plainOrNested = String.raw`[{[].*|[^\s,}\]]+`

/** Patterns for secrets in JSON, in JSON inside a text, in single quotes, and in addresses and log lines. */
const secrets = [
  new RegExp(String.raw`("${secretName}"\s*:\s*)(?:"(?:[^"\\]|\\.)*"?|${plainOrNested})`, 'gi'),
  new RegExp(String.raw`(\\"${secretName}\\"\s*:\s*)(?:\\"(?:[^"\\]|\\[^"])*(?:\\")?|${plainOrNested})`, 'gi'),
  new RegExp(String.raw`('${secretName}'\s*:\s*)(?:'(?:[^'\\]|\\.)*'?|${plainOrNested})`, 'gi'),
  new RegExp(String.raw`((?:^|[\s?&#;,("'])(?:${secretName}\s*[=:]|(?=--)${secretName}|code=)\s*)[^\s&;,"']+`, 'gim'),
  // Email addresses anywhere in a text
  /(^|[^\w.%+-])[\w.%+-]+@[\w-]+(?:\.[\w-]+)*\.[a-z]{2,}/gim,
]

/** Masks secrets in a text for the log. Mask the whole text before you cut an excerpt. */
export function maskText(text: string): string {
  return secrets.reduce((masked, secret) => masked.replace(secret, `$1${mask}`), text)
}
