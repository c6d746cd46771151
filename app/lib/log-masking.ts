import { isRecord, type UnknownRecord } from '../../shared/records.ts'

const mask = '***'

/** What opens an account, a payment, a letter or a download to whoever reads it, and what tells who somebody is. */
const secretPart = [
  'token|password|ticket|redirect_url|pay_url|qrcode_url|download_?(?:url|link|info)|extract(?:ion)?_?code|instruction',
  'mail|user_?name|nickname|streamer|party_name|user_info|order_?(?:id|no|number)|trade_no',
].join('|')
/** Too short to be looked for inside other names. */
const secretWhole = 'url|link|pwd|tips|orders'
const secretArgument = new RegExp(`^(?:code|${secretWhole})$|_code$|${secretPart}`, 'i')

/** Names whose values never reach a log. */
function isSecretArgument(name: string): boolean {
  return secretArgument.test(name)
}

/** What a command prints, as a log may show it: nothing of an account. */
export function maskOutput(command: string, text: string): string {
  return command.startsWith('account-') ? mask : maskText(text)
}

/** The value of one backend argument as a log may show it: none of an account. */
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

/** A whole name, begun nowhere but at its beginning: a long one would else be tried from each of its letters. */
const secretName = String.raw`(?<![\w-])(?=[\w-]*(?:${secretPart})|-*(?:${secretWhole})(?![\w-]))[\w-]+`
/** A record or list may hold secrets under any name, so the rest of its line goes. */
const plainOrNested = String.raw`[{[].*|[^\s,}\]]+`

/** Texts that a log can carry secrets in: JSON members, the same inside a text of JSON, addresses and log lines. */
const secrets = [
  new RegExp(String.raw`("${secretName}"\s*:\s*)(?:"(?:[^"\\]|\\.)*"?|${plainOrNested})`, 'gi'),
  new RegExp(String.raw`(\\"${secretName}\\"\s*:\s*)(?:\\"(?:[^"\\]|\\[^"])*(?:\\")?|${plainOrNested})`, 'gi'),
  new RegExp(String.raw`('${secretName}'\s*:\s*)(?:'(?:[^'\\]|\\.)*'?|${plainOrNested})`, 'gi'),
  new RegExp(String.raw`((?:^|[\s?&#;,("'])(?:${secretName}\s*[=:]|(?=--)${secretName}|code=)\s*)[^\s&;,"']+`, 'gim'),
  // The address of a mailbox, wherever a sentence quotes it
  /(^|[^\w.%+-])[\w.%+-]+@[\w-]+(?:\.[\w-]+)*\.[a-z]{2,}/gim,
]

/** Output and free text of the backend as a log may show it. Mask before cutting an excerpt. */
export function maskText(text: string): string {
  return secrets.reduce((masked, secret) => masked.replace(secret, `$1${mask}`), text)
}
