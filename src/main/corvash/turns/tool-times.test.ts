/*
 * Steps a fake clock through one turn's tool events and checks the resulting spans in seconds.
 * Each span reaches a second past the noted times, and the file read leaves none.
 */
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
  at(70, 'tool_start', 'edit', 'edit_file');
  times.note({ type: 'tool_result', id: 'edit', name: 'edit_file', diff: '--- a/src\\a.txt' });
  at(75, 'tool_end', 'edit', 'edit_file');
  at(80, 'tool_start', 'asks');
  vi.setSystemTime(140_000);
  // The call ran from 80 to 82 and resumed at 140, so it leaves two spans, 79 to 83 and 139 to
  // 141.
  times.waited('asks', 82_000);
  at(140, 'tool_end', 'asks');
  at(150, 'tool_start', 'open');
  // The last call never ends, so its span closes at 161.
  vi.setSystemTime(160_000);
  expect(times.spans().map(([start, end, names]) => [start / 1000, end / 1000, ...(names ? [names] : [])])).toEqual([
    [29, 41],
    [39, 61],
    [69, 76, '--- a/src/a.txt'],
    [79, 83],
    [139, 141],
    [149, 161],
  ]);
});
