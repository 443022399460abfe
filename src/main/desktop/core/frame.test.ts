/*
 * Tests the shared context against a real child process: a shell script in a temporary folder
 * plays the command line tool. The script writes each call to a log, and the tests read from its
 * lines which commands ran, in which session and in what order. Files put beside it set its
 * answers and its delay. Covered are sessions, replacing the host, the health gate and the parsing
 * of the system's list of programs.
 */
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { DESKTOP_DEFAULTS } from '@lumivane/ai/desktop';
import { afterEach, expect, it, vi } from 'vitest';
import type { DesktopPaths } from '../ports.ts';
import { createContext } from './context.ts';
import { parseStaleApps } from './health.ts';
import { sessionName } from './sessions.ts';

/** A tool that notes its commands, and answers each with the text of the file of its name, or with success. */
function tool(platform = 'darwin') {
  const dir = mkdtempSync(join(tmpdir(), 'frame-'));
  const at = (name: string) => join(dir, name);
  // Each call logs "session|arguments" at its start and "end" with the command's name when done,
  // which makes overlaps visible. A leading --session is taken off first, so that $1 is the
  // command. A file named "wait" holds the delay in seconds, which session commands skip.
  const script = `#!/bin/sh
session=; [ "$1" = --session ] && { session=$2; shift 2; }
echo "$session|$*" >>"${at('calls')}"
[ -f "${at('wait')}" ] && [ "$1" != session ] && sleep "$(cat "${at('wait')}")"
if [ -f "${at('$1')}" ]; then cat "${at('$1')}"; else echo '{"version":"2.5","ok":true,"command":"x","data":{"session_id":"n1"}}'; fi
echo "end $1" >>"${at('calls')}"
`;
  writeFileSync(at('agent-desktop'), script, { mode: 0o755 });
  mkdirSync(at('desktop'));
  const paths: DesktopPaths = {
    ...{ bin: at('agent-desktop'), helper: null, screen: null, pointer: null },
    ...{ dir: at('desktop'), home: at('desktop/ad-home'), tmp: `${at('tmp')}/` },
  };
  // One object for the whole test, handed out by reference: changing settings.enabled or paths.bin
  // later takes effect at the next call.
  const settings = DESKTOP_DEFAULTS();
  const log = vi.fn();
  const staleApps = vi.fn(async () => ['Notes (pid -1)']);
  return {
    context: createContext({
      paths: () => paths,
      settings: () => settings,
      saveSettings() {},
      platform,
      log,
      staleApps,
    }),
    paths,
    settings,
    staleApps,
    set: (name: string, text: string) => writeFileSync(at(name), text),
    calls: () => readFileSync(at('calls'), 'utf8').trim().split('\n'),
  };
}

const failure = (code: string, kind?: string) =>
  JSON.stringify({ version: '2.5', ok: false, command: 'x', error: { code, message: 'm', details: { kind } } });

afterEach(() => vi.useRealTimers());

it('gives each conversation a session, and ends those that a crash has left', async () => {
  const { context, paths, set, calls } = tool();
  // Of the two entries left over, the text is ended as a session; the number leads to no command.
  writeFileSync(join(paths.dir, 'sessions.json'), '["old",7]');
  const state = context.keys.state('k1');
  // Both commands start at once and must share one session: the four lines of preparation appear a
  // single time, before either of them.
  await Promise.all([context.sessions.runIn(state, ['a']), context.sessions.runIn(state, ['b'])]);
  const started = calls().filter((line) => !line.startsWith('end'));
  expect(started.slice(0, 4)).toEqual([
    '|session end old',
    '|session gc --ended',
    '|session start --no-trace --name jx-k1',
    'n1|cursor-overlay enable --no-highlight --no-ripple --travel-ms 30,60',
  ]);
  // Sorted, because either of the two commands may reach the tool first.
  expect(started.slice(4).sort()).toEqual(['n1|a', 'n1|b']);
  expect(readFileSync(join(paths.dir, 'sessions.json'), 'utf8')).toBe('["n1"]');

  // The tool ended it: the command is sent once more, in a new one.
  set('c', failure('INVALID_ARGS', 'session_ended'));
  // The script gives the same failure to the second attempt too, so two calls prove that it is
  // sent again once and not endlessly.
  expect((await context.sessions.runIn(state, ['c'])).ok).toBe(false);
  expect(calls().filter((line) => line.endsWith('|c'))).toHaveLength(2);
  state.dead = true;
  await expect(context.sessions.runIn(state, ['d'])).rejects.toThrow('已经结束了');
  // Each of the 80 characters takes 3 bytes in UTF-8, 240 in all. Within 120 bytes there is room
  // for "jx-" and 39 of them, and the pattern below fails if one is cut in the middle.
  expect(Buffer.byteLength(sessionName('书'.repeat(80)))).toBeLessThanOrEqual(120);
  expect(sessionName('书'.repeat(80))).toMatch(/^jx-书+$/);
});

it('holds commands while the host is replaced, and lets nobody wait who has stopped', async () => {
  const { context, set, calls } = tool();
  const { run, restartHost } = context.host;
  await run(['first']);
  set('wait', '0.4');
  mkdirSync(join(context.paths().tmp!, `agent-desktop-host-${process.getuid!()}`), { recursive: true });
  writeFileSync(join(context.paths().tmp!, `agent-desktop-host-${process.getuid!()}`, 'a.owner.lock'), '');
  const slow = run(['slow']);
  // The restart must be asked for while this command is running, so the test waits until the
  // script has logged its start.
  await vi.waitFor(() => expect(calls()).toContain('|slow'));
  const restarted = restartHost();
  const stopping = new AbortController();
  const held = run(['held'], { signal: stopping.signal });
  // Gives up after 50 ms, well before the slow command's 0.4 seconds are over, as does the held
  // one, which is aborted after about 20 ms.
  const late = run(['late'], { by: Date.now() + 50 });
  const next = run(['next']);
  await sleep(20);
  stopping.abort();
  // Neither command had reached the tool, hence the mark that a retry is safe.
  expect((await held).error).toMatchObject({ code: 'ABORTED', disposition: { retry: 'safe' } });
  expect((await late).error?.code).toBe('ABORTED');
  await Promise.all([slow, restarted, next]);
  const order = calls().filter((line) => !line.includes('first'));
  // The next command starts after the slow one has ended, and neither of the two given up comes
  // between them.
  expect(order.slice(0, 3)).toEqual(['|slow', 'end slow', '|next']);
  const epoch = context.host.epoch();
  // Given a time a minute back, before the replacement above, the call leaves the epoch as it is.
  await restartHost(Date.now() - 60_000);
  expect(context.host.epoch()).toBe(epoch);
});

it('stops all tools while the system has stale records, and looks again after a minute', async () => {
  const { context, set, calls, staleApps } = tool('linux');
  const { gate, state } = context.health;
  // The error names no records itself, so the names expected in the state must come from
  // staleApps.
  set('list-apps', failure('TIMEOUT', 'inventory_unstable'));
  await expect(gate()).rejects.toThrow('残留的应用记录');
  await expect(gate()).rejects.toThrow('TIMEOUT');
  // The second gate refuses from memory, without asking the tool again.
  expect(calls().filter((line) => line === '|list-apps')).toHaveLength(1);
  // The names arrive after the gate has already thrown, so the state has to be polled.
  await vi.waitFor(() => expect(state()).toMatchObject({ ok: false, stale: ['Notes (pid -1)'] }));
  expect(staleApps).toHaveBeenCalledOnce();
  set('list-apps', '{"version":"2.5","ok":true,"command":"list-apps","data":{"apps":[]}}');
  // Replaces Date alone; timers stay real, as the child process and its time limits need them. 61
  // seconds are just past the minute for which the gate holds back.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 61_000 });
  await gate();
  expect(state()).toEqual({ ok: true });
});

it('says what keeps it from working', async () => {
  const { context, paths, settings } = tool();
  settings.enabled = false;
  await expect(context.health.gate()).rejects.toThrow('关掉了');
  settings.enabled = true;
  paths.bin = null;
  await expect(context.health.gate()).rejects.toThrow('NOT_INSTALLED');
});

it('finds the records of programs that have gone', () => {
  const record = (name: string, pid: number) =>
    ` 3) "${name}" ASN:0x0:\n    bundleID="x"\n    pid = ${pid} type="UI"\n`;
  // The pids run from -1 to 2, and 1 is the one alive. So "c" is left out, and so is the last
  // record, which has no pid.
  const listing = ['a', 'b', 'c', 'd'].map((name, index) => record(name, index - 1)).join('');
  expect(parseStaleApps(`${listing} 9) "no pid" x\n`, (pid) => pid === 1)).toEqual([
    'a (pid -1)',
    'b (pid 0)',
    'd (pid 2)',
  ]);
});
