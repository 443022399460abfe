/*
 * Takes one TermManager with real shells through a terminal's life: start, attach, busy,
 * unwatched, exited, replaced, shared and closed. The steps build on each other, so their order
 * matters; watchers are plain strings in place of windows.
 */
import { homedir, tmpdir } from 'node:os';
import { expect, it, onTestFinished } from 'vitest';
import { type TermEvent, TermManager } from './manager.ts';

const soon = { timeout: 15_000 };

it('keeps a shell for each key, until it exits or is closed', async () => {
  const events: (TermEvent & { id: number })[] = [];
  const terminals = new TermManager<string>((_, id, event) => events.push({ id, ...event }));
  onTestFinished(() => terminals.closeAll());
  const output = () => events.map((event) => (event.kind === 'data' ? event.data : '')).join('');
  const exitOf = (id: number) => events.find((event) => event.id === id && event.kind === 'exit');

  const { id } = terminals.open('a', tmpdir(), 80, 24, 'page');
  // Clamped to 1000 columns and 1 row, which `stty size` prints rows first. The NaN below is
  // ignored and changes nothing.
  terminals.resize(id, 5000, 0);
  terminals.resize(id, Number.NaN, 9);
  terminals.write(id, 'echo "$(stty size) in $PWD"\r');
  await expect.poll(output, soon).toContain(`1 1000 in ${tmpdir()}`);
  const again = terminals.open('a', null, 100, 30, 'page');
  expect(again).toMatchObject({ id, end: again.buf.length, buf: expect.stringContaining('1 1000') });

  if (process.platform !== 'win32') {
    expect(terminals.programs()).toEqual([]);
    terminals.write(id, 'sleep 60\r');
    await expect.poll(() => terminals.programs(), soon).toEqual(['sleep']);
    expect(terminals.left()).toEqual([]);
    terminals.forget('page');
    expect(terminals.left()).toEqual([{ key: 'a', cwd: tmpdir(), program: 'sleep' }]);
    // Sizes of 0 attach the page again without resizing.
    terminals.open('a', null, 0, 0, 'page');
    terminals.write(id, '\x03');
    await expect.poll(() => terminals.programs(), soon).toEqual([]);
  }
  terminals.write(id, 'exit 3\r');
  await expect.poll(() => exitOf(id), soon).toMatchObject({ code: 3 });
  const next = terminals.open('a', '/no/such/folder', 0, 0, 'page');
  expect(next).toMatchObject({
    id: id + 1,
    cwd: homedir(),
    buf: expect.stringContaining('/no/such/folder'),
    exited: false,
  });
  terminals.open('a', null, 0, 0, 'other window');
  terminals.leave('a', 'page');
  expect(terminals.open('a', null, 0, 0, 'other window').id).toBe(next.id);
  if (process.platform !== 'win32') {
    // The shell now ignores the hangup signal. The quotes split the word, so `deaf` can come only
    // from the command's output, not from the echo of what was typed.
    terminals.write(next.id, `trap '' HUP; echo "de""af"\r`);
    await expect.poll(output, soon).toContain('deaf');
  }
  // The last watcher leaves, which closes the terminal; its exit is still told to that watcher.
  terminals.leave('a', 'other window');
  await expect.poll(() => exitOf(next.id), soon).toBeDefined();
});
