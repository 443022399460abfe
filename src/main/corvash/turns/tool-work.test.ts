/*
 * Checks both halves of what the tool recorder reports after a turn. The first test sets the clock
 * by hand and compares the work spans with the files they name. The second edits real files in a
 * temporary folder and compares the content ids found before and left after, so there each step
 * must let the reads finish before the next write.
 */
import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
import { folderWith } from '../../../../tests/harness/folder.ts';
import { createToolWork } from './tool-work.ts';

afterEach(() => void vi.useRealTimers());

it('knows when tools were at work that may change files, and what they named', async () => {
  // Only the date is faked, since work() is asynchronous and other timers should stay real.
  vi.useFakeTimers({ now: 0, toFake: ['Date'] });
  const root = folderWith();
  const tools = createToolWork(root);
  const start = (seconds: number, id: string, name: string, args = {}) => {
    vi.setSystemTime(seconds * 1000);
    tools.note({ type: 'tool_start', id, name, args });
  };
  const end = (seconds: number, id: string, name: string) => {
    vi.setSystemTime(seconds * 1000);
    tools.note({ type: 'tool_end', id, name, isError: false });
  };
  start(10, 'read', 'read_file');
  end(20, 'read', 'read_file');
  start(22, 'list', 'bash', { command: 'ls -l' });
  end(28, 'list', 'bash');
  // Only the redirect target is expected as a name, because cat merely reads b.txt.
  start(30, 'command', 'bash', { command: 'node make.js > out/a.txt; cat b.txt' });
  end(40, 'command', 'bash');
  // An edit with a known path is followed by its content and opens no span.
  start(50, 'edit', 'edit_file', { path: join(root, 'a.txt') });
  end(55, 'edit', 'edit_file');
  // Told only when it was done.
  start(60, 'late', 'mcp__files__write', { target: 'c.txt', text: 'd' });
  // Start and end coincide, so the span reaches back to the event at 55 and begins at 54.
  end(60, 'late', 'mcp__files__write');
  start(80, 'asks', 'bash', { command: 'rm c.txt' });
  vi.setSystemTime(140_000);
  tools.waited('asks', 82_000);
  end(140, 'asks', 'bash');
  start(150, 'open', 'bash', { command: 'npm test' });
  vi.setSystemTime(160_000);
  const { spans } = await tools.work();
  const named = (names: string[]) => ['out/a.txt', 'a.txt', 'b.txt', 'c.txt'].filter((name) => names.includes(name));
  expect(spans.map(({ start, end, names }) => [start / 1000, end / 1000, ...named(names)])).toEqual([
    [29, 41, 'out/a.txt'],
    [54, 61, 'c.txt'],
    [79, 83, 'c.txt'],
    [139, 141, 'c.txt'],
    [149, 161],
  ]);
});

it('tells what its edit tools have left from what somebody else wrote in between', async () => {
  const root = folderWith({ own: '0', mixed: '0', gone: '0' });
  const tools = createToolWork(root);
  const write = (name: string, text: string) => writeFileSync(join(root, name), text);
  let calls = 0;
  async function edit(files: string[], change: () => void): Promise<void> {
    const id = `${++calls}`;
    tools.note({ type: 'tool_start', id, name: 'edit_file', args: {}, files });
    await tools.work();
    // work() does not wait for the look that tool_start began, so this pause lets it read the old
    // content first.
    await new Promise((resolve) => setTimeout(resolve, 20));
    change();
    tools.note({ type: 'tool_end', id, name: 'edit_file', isError: false, files });
    await tools.work();
  }
  // The absolute path inside the root becomes 'mixed', and the one outside is dropped.
  await edit(['own', join(root, 'mixed'), '/etc/hosts'], () =>
    ['own', 'mixed'].forEach((name) => void write(name, '1')),
  );
  // The next edit finds neither '0' nor the '1' left before, which sets isMixed.
  write('mixed', 'the user’s');
  await edit(['own', 'mixed', 'gone'], () => {
    write('own', '2');
    write('mixed', '2');
    rmSync(join(root, 'gone'));
  });
  const { edits } = await tools.work();
  const id = (text: string) => expect.stringMatching({ '0': /^c227083/, '2': /^d8263ee/ }[text]!);
  expect(Object.fromEntries(edits)).toEqual({
    own: { former: id('0'), left: id('2') },
    mixed: { former: id('0'), left: id('2'), isMixed: true },
    gone: { former: id('0'), left: null },
  });
});
