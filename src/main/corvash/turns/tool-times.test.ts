import { afterEach, expect, it, vi } from 'vitest';
import { createToolTimes } from './tool-times.ts';

afterEach(() => void vi.useRealTimers());

it('knows when tools were at work that may change files', () => {
  vi.useFakeTimers({ now: 0 });
  const times = createToolTimes();
  const at = (seconds: number, type: 'tool_start' | 'tool_end', id: string, name = 'bash') => {
    vi.setSystemTime(seconds * 1000);
    times.note(type === 'tool_start' ? { type, id, name, args: {} } : { type, id, name, isError: false });
  };
  at(10, 'tool_start', 'read', 'read_file');
  at(20, 'tool_end', 'read', 'read_file');
  at(30, 'tool_start', 'command');
  at(40, 'tool_end', 'command');
  // Told only when it was done.
  at(60, 'tool_start', 'late', 'edit_file');
  at(60, 'tool_end', 'late', 'edit_file');
  at(80, 'tool_start', 'open');
  vi.setSystemTime(90_000);
  expect(times.spans().map((span) => span.map((time) => time / 1000))).toEqual([
    [29, 41],
    [39, 61],
    [79, 91],
  ]);
});
