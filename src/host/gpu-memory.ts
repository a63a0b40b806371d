/*
 * Finds out how much memory the graphics processor has by asking several sources in turn, the
 * first plausible amount winning. Each probe gets the program runner and the platform, and answers
 * null on a system it isn't meant for. Amounts travel in bytes and become GiB only at the end. The
 * browser's own report comes last, when no program has given an answer.
 */
import { execFile } from 'node:child_process'
import path from 'node:path'
import type { HostServices } from './host-services.ts'
import { nothing } from './bridge/payload-checks.ts'
import { windowsPowerShell } from './platform/windows-powershell.ts'

const MIB = 2 ** 20
const GIB = 2 ** 30
/** Less is what a virtual adapter reports. */
const LEAST_BYTES = 32 * MIB

/** Runs a program and answers what it printed, trimmed. */
type RunProgram = (program: string, args: readonly string[], timeoutMs?: number) => Promise<string>

export function registerGpuMemoryChannel({ channels, platform }: HostServices) {
  channels.answer('system:gpu-memory-gb', nothing, () => detectGpuMemoryGb(() => platform.gpuReport()))
}

/** Dedicated memory of the largest graphics processor in GiB with two decimals; null when nothing tells. */
export async function detectGpuMemoryGb(
  gpuReport: () => Promise<unknown>,
  run: RunProgram = execFileText,
  platform = process.platform,
): Promise<number | null> {
  // The order matters, as later probes don't run once one has answered. On Windows the registry
  // comes before AdapterRAM, a 32-bit number that can't express 4 GiB or more.
  const probes = [
    readNvidiaSmiMemoryBytes,
    readWindowsGpuMemoryBytes,
    readWindowsAdapterRamBytes,
    readMacGpuMemoryBytes,
  ]
  for (const probe of probes) {
    // A program that is missing, times out or prints something unreadable counts as no answer, so
    // the next probe gets its turn.
    const bytes = await probe(run, platform).catch(() => null)
    if (bytes !== null) return inGib(bytes)
  }
  const bytes = await gpuReport().then(largestReportedMemory, () => null)
  return bytes === null ? null : inGib(bytes)
}

async function readNvidiaSmiMemoryBytes(run: RunProgram, platform: NodeJS.Platform) {
  if (platform === 'darwin') return null
  const output = await run('nvidia-smi', ['--query-gpu=memory.total', '--format=csv,noheader,nounits'])
  // One line for each card, in MiB. "8192", "24576" and "[N/A]" become 8192, 24576 and NaN; the
  // largest finite one times 2^20 is 24 GiB. Empty output becomes 0, which the floor turns into
  // null.
  return parseVramBytes(largest(output.split(/\r?\n/).map(Number)) * MIB)
}

async function readWindowsGpuMemoryBytes(run: RunProgram, platform: NodeJS.Platform) {
  if (platform !== 'win32') return null
  // The registry value can be a number or raw bytes. Bytes are copied into an array of eight
  // first, since ToUInt64 needs that many. The script prints 0 when it finds nothing, which is
  // then read as null.
  const script = `$ErrorActionPreference = 'SilentlyContinue'
    $largest = [uint64]0
    Get-ChildItem -Path 'HKLM:\\SYSTEM\\CurrentControlSet\\Control\\Video' -Recurse | ForEach-Object {
      $value = (Get-ItemProperty -Path $_.PSPath).'HardwareInformation.qwMemorySize'
      if ($value -is [byte[]]) {
        $bytes = New-Object byte[] 8
        [Array]::Copy($value, $bytes, [Math]::Min(8, $value.Length))
        $value = [BitConverter]::ToUInt64($bytes, 0)
      }
      if ($null -ne $value -and [uint64]$value -gt $largest) { $largest = [uint64]$value }
    }
    $largest`
  return parseVramBytes(await runPowerShell(run, script))
}

async function readWindowsAdapterRamBytes(run: RunProgram, platform: NodeJS.Platform) {
  if (platform !== 'win32') return null
  const script = '(Get-CimInstance Win32_VideoController | Measure-Object -Property AdapterRAM -Maximum).Maximum'
  return parseVramBytes(await runPowerShell(run, script))
}

async function readMacGpuMemoryBytes(run: RunProgram, platform: NodeJS.Platform) {
  if (platform !== 'darwin') return null
  // Gets 12 seconds instead of the usual 5.
  const output = await run('system_profiler', ['-json', 'SPDisplaysDataType'], 12_000)
  const { SPDisplaysDataType: displays } = JSON.parse(output) as { SPDisplaysDataType: Record<string, unknown>[] }
  const keys = ['spdisplays_vram', '_spdisplays_vram', 'spdisplays_vramShared', '_spdisplays_vramShared']
  // An entry lacks some of these keys, or all; what is missing counts as 0 and can't win. A report
  // without the list throws here, which the caller takes as no answer.
  return parseVramBytes(
    largest(displays.flatMap((display) => keys.map((key) => parseMacVramString(display[key]) ?? 0))),
  )
}

/** "1536 MB" or "8 GB" in bytes; a number alone means MB. */
export function parseMacVramString(value: unknown): number | null {
  // Without a match the empty array leaves `digits` undefined, which becomes NaN and then null. So
  // does "1.2.3", which passes the pattern but is no number.
  const [, digits, unit] = (typeof value === 'string' && /^\s*([\d.]+)\s*(GB|MB)?\s*$/i.exec(value)) || []
  const amount = Number(digits)
  if (!Number.isFinite(amount) || amount <= 0) return null
  return amount * (unit?.toUpperCase() === 'GB' ? GIB : MIB)
}

function parseVramBytes(value: unknown): number | null {
  // An empty string and null both convert to 0 and fall under the floor.
  const bytes = Number(value)
  return Number.isFinite(bytes) && bytes >= LEAST_BYTES ? bytes : null
}

/** The browser's report names memory in several places, some in MiB and some in bytes. */
function largestReportedMemory(report: unknown): number | null {
  const candidates: number[] = []
  const visit = (value: unknown) => {
    if (typeof value !== 'object' || value === null) return
    for (const [key, field] of Object.entries(value)) {
      // Fits names such as videoMemory, dedicated_memory and anything with "vram", in upper or
      // lower case.
      const namesMemory = /(video|dedicated).?memory|vram/i.test(key)
      // Below 1,048,576 a number is taken as MiB: 4096 becomes 4 GiB, while 2147483648 is taken as
      // bytes and stays 2 GiB.
      if (namesMemory && typeof field === 'number' && field > 0) candidates.push(field < MIB ? field * MIB : field)
      visit(field)
    }
  }
  visit(report)
  return parseVramBytes(largest(candidates))
}

function largest(values: readonly number[]): number {
  // The leading 0 answers for an empty list, where `Math.max` alone would give -Infinity.
  return Math.max(0, ...values.filter((value) => Number.isFinite(value)))
}

function inGib(bytes: number): number {
  // Rounds to hundredths: 1536 MiB are 1.5.
  return Math.round((bytes / GIB) * 100) / 100
}

function runPowerShell(run: RunProgram, script: string) {
  return run(windowsPowerShell(), ['-NoProfile', '-NonInteractive', '-Command', script])
}

const execFileText: RunProgram = (program, args, timeoutMs = 5000) => {
  // Windows looks for a program in the working folder first, which may be that of an opened project.
  const system = process.platform === 'win32' ? path.join(process.env['SystemRoot'] ?? 'C:\\Windows', 'System32') : '/'
  return new Promise((resolve, reject) => {
    // Past the timeout the program is stopped and the error rejects the promise, so a hanging tool
    // only delays the next probe.
    execFile(program, args, { timeout: timeoutMs, windowsHide: true, cwd: system }, (error, output) => {
      if (error) reject(error)
      else resolve(output.trim())
    })
  })
}
