/*
 * Runs `createAd` against small shell scripts in place of the tool, so it needs `/bin/sh`. The
 * tests cover how output and exit codes become envelopes, what reaches the program as arguments
 * and environment, and that a stopped command really ends.
 */
import { existsSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, it } from 'vitest';
import { createAd } from './runner.ts';

const folder = mkdtempSync(join(tmpdir(), 'ad-'));
let scripts = 0;

/**
 * The path has no script extension, so `programCommand` leaves it alone and the first line picks
 * the shell.
 */
function script(text: string): string {
  const path = join(folder, `script${++scripts}`);
  writeFileSync(path, `#!/bin/sh\n${text}\n`, { mode: 0o755 });
  return path;
}

/**
 * `more` lands just before the closing brace, so it has to begin with a comma.
 */
const answer = (more = '') => `{"version":"2.5","ok":true,"command":"version"${more}}`;
/**
 * The quoted END keeps the shell from expanding anything in the text.
 */
const say = (text: string) => script(`cat <<'END'\n${text}\nEND`);

it.each([
  ['its answer', say(answer()), { ok: true, command: 'version' }],
  ['an answer after log lines', say(`hello {\n${answer(',"data":1')}`), { data: 1 }],
  ['an answer over several lines', say(`log\n{\n"version":"2.5","ok":true,\n"command":"x"}`), { command: 'x' }],
  ['the last of two answers', say(`${answer(',"data":1')}\n${answer(',"data":2')}`), { data: 2 }],
  ['a refusal', script(`echo '${answer().replace('true', 'false')}'; exit 2`), { ok: false, version: '2.5' }],
  ['an older protocol', say(answer().replace('2.5', '2.4')), { error: { code: 'PROTOCOL_MISMATCH' } }],
  [
    'no answer',
    script('echo hello; echo boom >&2; exit 3'),
    { error: { code: 'BAD_OUTPUT', message: 'exit 3: boom · hello' } },
  ],
  ['a missing program', join(folder, 'nothing'), { error: { code: 'NOT_INSTALLED', disposition: { retry: 'safe' } } }],
  ['a program that its launcher misses', script('exit 127'), { error: { code: 'NOT_INSTALLED' } }],
])('answers with %s', async (_, bin, expected) => {
  expect(await createAd({ bin }).run(['version'])).toMatchObject(expected);
});

it('hands arguments over as they are, and none of the user’s own session', async () => {
  process.env.AGENT_DESKTOP_SESSION = 'mine';
  const bin = script(`printf '%s\\n' "$@" "$AGENT_DESKTOP_SESSION" "$X" >"${folder}/given"; echo '${answer()}'`);
  const name = '对话 "一"';
  await createAd({ bin, env: { X: '1' } }).run(['batch', '[{"a b":1}]'], { session: name, headed: true });
  // The first empty string is the removed session variable, the last one comes from splitting
  // after the final newline.
  const given = ['--session', name, '--headed', 'batch', '[{"a b":1}]', '', '1', ''];
  expect(readFileSync(join(folder, 'given'), 'utf8').split('\n')).toEqual(given);
});

it('stops a command in time, and the tool behind a launcher that hangs', async () => {
  const pressing = join(folder, 'pressing');
  // Neither of the two ends when asked.
  const bin = script(`trap '' TERM; while :; do date >"${pressing}"; sleep 0.05; done`);
  // `shift 2` drops `run` and `--`, and the rest is the tool's command line. The launcher ignores
  // the request to end too, so both must be killed by force.
  const launcher = script('trap "" TERM\nshift 2\n"$@" &\nwait\nwhile :; do wait; sleep 0.1; done');
  const started = Date.now();
  expect(await createAd({ bin, launcher }).run(['batch', '[]'], { timeoutMs: 400 })).toMatchObject({
    error: { code: 'TIMEOUT', details: { kind: 'process_timeout' }, disposition: { retry: 'unknown' } },
  });
  // About 400 ms until the timeout and 2000 ms of patience are expected; the rest is room for a
  // slow machine.
  expect(Date.now() - started).toBeLessThan(8000);
  await sleep(200);
  // A tool still alive would write the date over this within about 50 ms, so the text surviving
  // 300 ms shows that it is gone.
  writeFileSync(pressing, 'still');
  await sleep(300);
  expect(readFileSync(pressing, 'utf8')).toBe('still');

  const mark = join(folder, 'mark');
  const fired = AbortSignal.abort();
  expect(await createAd({ bin: script(`touch ${mark}`) }).run(['x'], { signal: fired })).toMatchObject({
    error: { code: 'ABORTED', disposition: { retry: 'safe' } },
  });
  // The script would have made this file, so its absence proves that nothing was started.
  expect(existsSync(mark)).toBe(false);
});
