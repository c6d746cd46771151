import { loadKoffi, onFirstUse } from './koffi.ts'
import { isInReach } from './windows-processes.ts'

/**
 * Returns the id of the process that serves a named pipe. Null when there is no such pipe, or when another user or a
 * program with administrator rights serves it. `busy`: the pipe exists, but its process accepts no connection now.
 */
export function processAt(address: string): number | 'busy' | null {
  const { waitNamedPipe, createFile, lastError, pipeServer, closeHandle } = calls()
  const waitTimedOut = 121
  const allInstancesBusy = 231
  if (!waitNamedPipe(address, 1000)) return lastError() === waitTimedOut ? 'busy' : null
  const readAccess = 0x80000000
  const openExisting = 3
  const pipe = createFile(address, readAccess, 0, null, openExisting, 0, 0)
  if (Number(pipe) === -1) return lastError() === allInstancesBusy ? 'busy' : null
  const pid = [0]
  pipeServer(pipe, pid)
  closeHandle(pipe)
  return pid[0] && isInReach(pid[0]) ? pid[0] : null
}

export function isPortTaken(port: number): boolean {
  return processesOnPort(port).length > 0
}

export function listensOnPort(pid: number, port: number): boolean {
  return processesOnPort(port).includes(pid)
}

function processesOnPort(port: number): number[] {
  return tables.flatMap(({ family, rowSize, portAt, pidAt }) => {
    const table = Buffer.alloc(1024 * 1024)
    const listeners = 3
    if (calls().tcpTable(table, [table.length], 0, family, listeners, 0) !== 0) return []
    const rows = Array.from({ length: table.readUInt32LE(0) }, (_, index) => 4 + index * rowSize)
    return rows.filter(row => table.readUInt16BE(row + portAt) === port).map(row => table.readUInt32LE(row + pidAt))
  })
}
/** Layouts of the port tables for the two versions of the Internet protocol. */
const tables = [
  { family: 2, rowSize: 24, portAt: 8, pidAt: 20 },
  { family: 23, rowSize: 56, portAt: 20, pidAt: 52 },
]

const calls = onFirstUse(declare)

function declare() {
  const koffi = loadKoffi()
  const kernel = koffi.load('kernel32.dll')
  return {
    waitNamedPipe: kernel.func('int32_t __stdcall WaitNamedPipeW(str16 name, uint32_t milliseconds)'),
    createFile: kernel.func(
      'intptr_t __stdcall CreateFileW(str16 name, uint32_t access, uint32_t share, void* s, uint32_t how, uint32_t f, intptr_t t)',
    ),
    lastError: kernel.func('uint32_t __stdcall GetLastError()'),
    pipeServer: kernel.func('int32_t __stdcall GetNamedPipeServerProcessId(intptr_t pipe, _Out_ uint32_t* pid)'),
    closeHandle: kernel.func('int32_t __stdcall CloseHandle(intptr_t h)'),
    tcpTable: koffi
      .load('iphlpapi.dll')
      .func(
        'uint32_t __stdcall GetExtendedTcpTable(_Out_ void* t, _Inout_ uint32_t* n, int32_t sorted, uint32_t family, int kind, uint32_t r)',
      ),
  }
}
