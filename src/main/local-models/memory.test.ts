/*
 * Checks the memory readings against canned tool output, with the system's name and the `ask`
 * function passed in so that the cases run on any platform.
 */
import { expect, it } from 'vitest';
import { memory, processMemory } from './memory.ts';

it('counts as macOS does', async () => {
  // Keyed by the last word of the command line: the program itself for vm_stat, the setting's name
  // for sysctl.
  const outputs: Record<string, string> = {
    '/usr/bin/vm_stat':
      'Pages wired down:   10.\nPages purgeable:   9.\nAnonymous pages:   4.\nPages occupied by compressor:   2.',
    'vm.swapusage': 'total = 2048.00M  used = 1.50M  free = 2046.50M',
    'kern.memorystatus_vm_pressure_level': '4\n',
    'iogpu.wired_limit_mb': '0\n',
  };
  const { total, ...reading } = await memory('darwin', async (...words) => outputs[words.at(-1) ?? ''] ?? '');
  // Purgeable 9 exceeds anonymous 4, so applications count as 0, not -5; wired 10 and compressor 2
  // make 12 pages. Without a page size in the output, 16,384 bytes apply.
  const used = 12 * 16_384;
  expect(reading).toEqual({
    used,
    available: total - used,
    swap: 1.5 * 2 ** 20,
    pressure: 'critical',
    gpuLimit: total * 0.75,
  });
});

it.each([
  ['win32', '"llama-server.exe","7","Console","1","1.234.567 K"', 1_234_567 * 1024],
  ['win32', '"llama-server.exe","7","Console","1","12\u202f345 K"', 12_345 * 1024],
  ['win32', 'INFO: No tasks are running', 0],
  ['darwin', 'PID  MEM\n 7    512M+', 512 * 2 ** 20],
  ['linux', ' 2048\n', 2 * 2 ** 20],
  ['linux', '', 0],
] as const)('reads the memory of a process on %s from %j', async (system, output, bytes) => {
  expect(await processMemory(7, system, async () => output)).toBe(bytes);
});
