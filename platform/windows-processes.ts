import { loadKoffi, onFirstUse } from './koffi.ts'
import type { RunningProcess } from './processes.ts'

/** Allows reading the name, start time and end of a process. Programs that run as administrator grant it too. */
const queryAccess = 0x1000
const endAccess = 0x0001
const memoryAccess = 0x0010
const closeWindowMessage = 0x0010

export function findPrograms(isWanted: (fileName: string, pid: number) => boolean): RunningProcess[] {
  const named = listProcesses().filter(({ name, pid }) => isWanted(name, pid))
  return named.map(describeProgram).filter(({ program }) => program !== '')
}

function describeProgram({ pid, name }: NamedProcess): RunningProcess {
  const seen = withProcess(pid, queryAccess, handle => ({
    program: hasEnded(handle) ? '' : programOf(handle),
    startedAt: creationTime(handle),
  }))
  // If access is denied, the name has to do. Programs of other desktop sessions don't matter.
  const hidden = { program: sessionOf(pid) === sessionOf(process.pid) ? name : '', startedAt: 0 }
  return { pid, ...(seen ?? hidden), isOutOfReach: !isInReach(pid) }
}

/** True when this program has the right to end the process. */
export function isInReach(pid: number): boolean {
  return withProcess(pid, endAccess, () => true) ?? false
}

/** Returns when a process was started. Null when it has ended or belongs to another user. */
export function startTimeOf(pid: number): number | null {
  return withProcess(pid, queryAccess, handle => (hasEnded(handle) ? null : creationTime(handle)))
}

export function commandLineOf(pid: number): string[] {
  return splitCommandLine(withProcess(pid, queryAccess | memoryAccess, readCommandLine) ?? '')
}

/**
 * Reads the start time through the same handle that ends the process, so that the id can't go to another process in
 * between.
 */
export function endProcessNow(pid: number, startedAt: number): void {
  withProcess(pid, queryAccess | endAccess, handle => {
    if (creationTime(handle) === startedAt) calls().terminateProcess(handle, 1)
    return null
  })
}

export function endItself(exitCode: number): void {
  const ownProcess = -1
  calls().terminateProcess(ownProcess, exitCode)
}

/** Asks every visible window of the process to close, as a click on its close button does. */
export function closeWindowsOf(pid: number): void {
  const { enumWindows, windowProcessId, isWindowVisible, postMessage } = calls()
  enumWindows((window: number) => {
    const owner = [0]
    windowProcessId(window, owner)
    if (owner[0] === pid && isWindowVisible(window)) postMessage(window, closeWindowMessage, 0, 0)
    return 1
  }, 0)
}

/**
 * Splits a command line as Windows programs do: quotes keep spaces together, and a quote after a backslash is a normal
 * character.
 */
export function splitCommandLine(line: string): string[] {
  const items: string[] = []
  let item = ''
  let started = false
  let quoted = false
  for (let index = 0; index < line.length; index += 1) {
    const slashes = /^\\*/.exec(line.slice(index))?.[0].length ?? 0
    if (slashes > 0) {
      const beforeQuote = line[index + slashes] === '"'
      item += '\\'.repeat(beforeQuote ? Math.floor(slashes / 2) : slashes)
      started = true
      index += slashes - 1
      if (beforeQuote && slashes % 2 === 1) {
        item += '"'
        index += 1
      }
      continue
    }
    const letter = line[index] ?? ''
    if (letter === '"') {
      quoted = !quoted
      started = true
    } else if (!quoted && (letter === ' ' || letter === '\t')) {
      if (started) items.push(item)
      item = ''
      started = false
    } else {
      item += letter
      started = true
    }
  }
  if (started) items.push(item)
  return items
}

/** Returns a command line that `splitCommandLine` splits into these items again. */
export function joinCommandLine(items: readonly string[]): string {
  const quoted = items.map(item => {
    if (/^[^\s"]+$/.test(item)) return item
    // backslashes are normal characters, except before a quote
    return `"${item.replace(/(\\*)"/g, '$1$1\\"').replace(/\\+$/, '$&$&')}"`
  })
  return quoted.join(' ')
}

interface NamedProcess {
  readonly pid: number
  readonly name: string
}

/** Lists all processes without opening any. Throws when the list is empty, since that would pass for "nothing runs". */
function listProcesses(): NamedProcess[] {
  const { takeSnapshot, firstProcess, nextProcess, closeHandle } = calls()
  const [processes, entrySize, nameAt] = [2, 568, 44]
  const snapshot = takeSnapshot(processes, 0)
  const entry = Buffer.alloc(entrySize)
  entry.writeUInt32LE(entrySize)
  const found: NamedProcess[] = []
  for (let isThere = firstProcess(snapshot, entry); isThere; isThere = nextProcess(snapshot, entry)) {
    found.push({ pid: entry.readUInt32LE(8), name: entry.toString('utf16le', nameAt).split('\0', 1)[0] ?? '' })
  }
  closeHandle(snapshot)
  if (!found.some(({ pid }) => pid === process.pid)) throw new Error('Windows does not tell which programs run')
  return found
}

/** Returns the desktop session of a process. Null when the process has ended. */
function sessionOf(pid: number): number | null {
  const session = [0]
  return calls().sessionOf(pid, session) ? (session[0] ?? null) : null
}

function withProcess<Result>(pid: number, access: number, use: (handle: number) => Result | null): Result | null {
  const handle = calls().openProcess(access, 0, pid)
  if (!handle) return null
  try {
    return use(handle)
  } finally {
    calls().closeHandle(handle)
  }
}

function hasEnded(handle: number): boolean {
  const code = [0]
  const stillActive = 259
  return Boolean(calls().exitCodeOf(handle, code)) && code[0] !== stillActive
}

function programOf(handle: number): string {
  const text = Buffer.alloc(65_536)
  const length = [text.length / 2]
  if (!calls().programName(handle, 0, text, length)) return ''
  return text.toString('utf16le', 0, (length[0] ?? 0) * 2)
}

function creationTime(handle: number): number {
  const times = [Buffer.alloc(8), Buffer.alloc(8), Buffer.alloc(8), Buffer.alloc(8)] as const
  calls().processTimes(handle, ...times)
  return Number(times[0].readBigUInt64LE() / 10_000n) - 11_644_473_600_000
}

/** Reads the command line from the process's own memory. Only for 64-bit programs, as all are that we look for. */
function readCommandLine(handle: number): string {
  const basics = Buffer.alloc(48)
  if (calls().queryProcess(handle, 0, basics, basics.length, null) !== 0) return ''
  const parameters = readMemory(handle, basics.readBigUInt64LE(8) + 0x20n, 8)?.readBigUInt64LE()
  const record = parameters && readMemory(handle, parameters + 0x70n, 16)
  if (!record) return ''
  return readMemory(handle, record.readBigUInt64LE(8), record.readUInt16LE(0))?.toString('utf16le') ?? ''
}

function readMemory(handle: number, address: bigint, length: number): Buffer | null {
  const bytes = Buffer.alloc(length)
  return calls().readProcessMemory(handle, address, bytes, length, null) ? bytes : null
}

const calls = onFirstUse(declare)

function declare() {
  const koffi = loadKoffi()
  const kernel = koffi.load('kernel32.dll')
  const user = koffi.load('user32.dll')
  const windowVisitor = koffi.proto('int32_t __stdcall WindowVisitor(intptr_t window, intptr_t value)')
  return {
    takeSnapshot: kernel.func('intptr_t __stdcall CreateToolhelp32Snapshot(uint32_t what, uint32_t pid)'),
    firstProcess: kernel.func('int32_t __stdcall Process32FirstW(intptr_t snapshot, _Inout_ void* entry)'),
    nextProcess: kernel.func('int32_t __stdcall Process32NextW(intptr_t snapshot, _Inout_ void* entry)'),
    sessionOf: kernel.func('int32_t __stdcall ProcessIdToSessionId(uint32_t pid, _Out_ uint32_t* session)'),
    openProcess: kernel.func('intptr_t __stdcall OpenProcess(uint32_t access, int32_t inherit, uint32_t pid)'),
    closeHandle: kernel.func('int32_t __stdcall CloseHandle(intptr_t h)'),
    exitCodeOf: kernel.func('int32_t __stdcall GetExitCodeProcess(intptr_t h, _Out_ uint32_t* code)'),
    terminateProcess: kernel.func('int32_t __stdcall TerminateProcess(intptr_t h, uint32_t code)'),
    programName: kernel.func(
      'int32_t __stdcall QueryFullProcessImageNameW(intptr_t h, uint32_t f, _Out_ void* b, _Inout_ uint32_t* n)',
    ),
    processTimes: kernel.func(
      'int32_t __stdcall GetProcessTimes(intptr_t h, _Out_ void* c, _Out_ void* e, _Out_ void* k, _Out_ void* u)',
    ),
    readProcessMemory: kernel.func(
      'int32_t __stdcall ReadProcessMemory(intptr_t h, uint64_t a, _Out_ void* b, size_t n, void* r)',
    ),
    queryProcess: koffi
      .load('ntdll.dll')
      .func(
        'int32_t __stdcall NtQueryInformationProcess(intptr_t h, uint32_t c, _Out_ void* b, uint32_t n, _Out_ uint32_t* r)',
      ),
    enumWindows: user.func('EnumWindows', 'int32_t', [koffi.pointer(windowVisitor), 'intptr_t']),
    windowProcessId: user.func('uint32_t __stdcall GetWindowThreadProcessId(intptr_t h, _Out_ uint32_t* pid)'),
    isWindowVisible: user.func('int32_t __stdcall IsWindowVisible(intptr_t h)'),
    postMessage: user.func('int32_t __stdcall PostMessageW(intptr_t h, uint32_t message, uintptr_t w, intptr_t l)'),
  }
}
