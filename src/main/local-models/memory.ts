import { freemem, totalmem } from 'node:os';
import type { MemInfo } from '@lumivane/core/channels';
import { windowsProgram } from '@lumivane/runtime';
import { outputOf } from './programs.ts';

export const GB = 2 ** 30;
export const inGb = (bytes: number): string => (bytes / GB).toFixed(1);

const UNITS: Record<string, number> = { B: 1, K: 1024, M: 2 ** 20, G: GB };

/** A tool's output; empty when it fails. */
type Ask = (command: string, ...args: string[]) => Promise<string>;

const askTool: Ask = (command, ...args) =>
  outputOf(command, args, 10_000, { ...process.env, LC_ALL: 'C' }).catch(() => '');

/** Never rejects. On macOS it counts as the Activity Monitor does. */
export async function memory(system = process.platform, ask = askTool): Promise<MemInfo> {
  const total = totalmem();
  const free = freemem();
  const plain: MemInfo = {
    total,
    used: total - free,
    available: free,
    swap: 0,
    pressure: 'normal',
    gpuLimit: total * 0.75,
  };
  if (system !== 'darwin') return plain;
  const sysctl = (name: string) => ask('/usr/sbin/sysctl', '-n', name);
  const [counters, swap, level, wiredLimit] = await Promise.all([
    ask('/usr/bin/vm_stat'),
    sysctl('vm.swapusage'),
    sysctl('kern.memorystatus_vm_pressure_level'),
    sysctl('iogpu.wired_limit_mb'),
  ]);
  if (!counters) return plain;
  const page = Number(/page size of (\d+)/.exec(counters)?.[1] ?? 16_384);
  const bytes = (label: string) => Number(new RegExp(`^${label}:\\s+(\\d+)`, 'm').exec(counters)?.[1] ?? 0) * page;
  const applications = Math.max(0, bytes('Anonymous pages') - bytes('Pages purgeable'));
  const used = applications + bytes('Pages wired down') + bytes('Pages occupied by compressor');
  return {
    total,
    used,
    available: total - used,
    swap: Number(/used = ([\d.]+)M/.exec(swap)?.[1] ?? 0) * 2 ** 20,
    pressure: ({ 4: 'critical', 2: 'warn' } as const)[Number(level)] ?? 'normal',
    gpuLimit: Number(wiredLimit) * 2 ** 20 || plain.gpuLimit,
  };
}

/** The bytes that a process uses; 0 when that can't be read. */
export async function processMemory(pid: number, system = process.platform, ask = askTool): Promise<number> {
  if (system === 'win32') {
    const row = await ask(windowsProgram('tasklist.exe'), '/FI', `PID eq ${pid}`, '/FO', 'CSV', '/NH');
    // Digits are grouped as the system's language has it, in a code page that is not UTF-8.
    return Number(/"(\d[^"a-z]*)K"/i.exec(row)?.[1]?.replace(/\D/g, '') ?? 0) * 1024;
  }
  if (system === 'darwin') {
    // Unlike the resident size, this includes the weights in unified memory.
    const table = await ask('/usr/bin/top', '-l', '1', '-pid', String(pid), '-stats', 'pid,mem');
    const [, amount, unit = ''] = new RegExp(`^\\s*${pid}\\s+([\\d.]+)([BKMG])`, 'm').exec(table) ?? [];
    if (amount) return Number(amount) * (UNITS[unit] ?? 0);
  }
  return Number(await ask('/bin/ps', '-o', 'rss=', '-p', String(pid))) * 1024 || 0;
}
