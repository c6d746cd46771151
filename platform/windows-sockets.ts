import { loadKoffi } from './koffi.ts'

/** The process that serves a named pipe. Those of other users cannot be ended, whoever they are. */
export function processAt(address: string): number | null {
  const { waitNamedPipe, createFile, pipeServer, closeHandle } = calls()
  if (!waitNamedPipe(address, 1000)) return null
  const readAccess = 0x80000000
  const openExisting = 3
  const pipe = createFile(address, readAccess, 0, null, openExisting, 0, 0)
  if (Number(pipe) === -1) return null
  const pid = [0]
  const isKnown = pipeServer(pipe, pid)
  closeHandle(pipe)
  return isKnown ? (pid[0] ?? null) : null
}

export function listensOnPort(pid: number, port: number): boolean {
  const table = Buffer.alloc(1024 * 1024)
  const [ipv4, listeners] = [2, 3]
  if (calls().tcpTable(table, [table.length], false, ipv4, listeners, 0) !== 0) return false
  // after the number of rows: state, local address, local port, two of the other side, process
  const rows = Array.from({ length: table.readUInt32LE(0) }, (_, index) => 4 + index * 24)
  return rows.some(row => table.readUInt16BE(row + 8) === port && table.readUInt32LE(row + 20) === pid)
}

function calls() {
  declared ??= declare()
  return declared
}
let declared: ReturnType<typeof declare> | undefined

function declare() {
  const koffi = loadKoffi()
  const kernel = koffi.load('kernel32.dll')
  return {
    waitNamedPipe: kernel.func('bool __stdcall WaitNamedPipeW(str16 name, uint32_t milliseconds)'),
    createFile: kernel.func(
      'intptr_t __stdcall CreateFileW(str16 name, uint32_t access, uint32_t share, void* s, uint32_t how, uint32_t f, intptr_t t)',
    ),
    pipeServer: kernel.func('bool __stdcall GetNamedPipeServerProcessId(intptr_t pipe, _Out_ uint32_t* pid)'),
    closeHandle: kernel.func('bool __stdcall CloseHandle(intptr_t h)'),
    tcpTable: koffi
      .load('iphlpapi.dll')
      .func(
        'uint32_t __stdcall GetExtendedTcpTable(_Out_ void* t, _Inout_ uint32_t* n, bool sorted, uint32_t family, int kind, uint32_t r)',
      ),
  }
}
