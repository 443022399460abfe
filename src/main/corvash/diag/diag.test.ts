import { generateKeyPairSync, randomBytes, randomUUID } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, statSync, symlinkSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, it } from 'vitest';
import { folderWith } from '../../../../tests/harness/folder.ts';
import {
  diagLogWanted,
  lastLaunch,
  noteLaunch,
  noteStderr,
  resetDiagRecord,
  setDiagSink,
  stderrTail,
} from './launches.ts';
import { createDiagConfig, createNdjsonLogger } from './log.ts';
import { maskArgs, scrub } from './scrub.ts';
import { buildDiagnostics } from './text.ts';

const secret = randomBytes(24).toString('hex');
const key = `sk-${secret}`;
const id = randomUUID();
let sent = '';

beforeEach(() => {
  resetDiagRecord();
  sent = '';
  setDiagSink((_, { text, args }) => {
    sent += text ?? args;
  });
});

it.each([
  [`${key} jane@example.org ${id} MY_KEY=x /Users/jane/p`, '/Users/jane', '*** <email> <id> MY_KEY=*** ~/p'],
  ['/opt/homebrew/opt/node@22/bin', '/', '/opt/homebrew/opt/node@22/bin'],
  [String.raw`C:\Users\Jane\x and c:/users/jane/y`, String.raw`C:\Users\Jane`, String.raw`~\x and ~/y`],
  [JSON.stringify(String.raw`C:\Users\Jane`), String.raw`C:\Users\Jane`, '"~"'],
  [`\x1b[31m${key} \x1b[3mtoken\x1b[0m=\x1b[0mhunter2 thread_${id}`, '/', '*** token=*** thread_<id>'],
])('scrubs case %#', (text, home, clean) => expect(scrub(text, home)).toBe(clean));

it('knows a home folder that is a link by its real path too', () => {
  const [real, home] = [folderWith(), join(folderWith(), 'home')];
  symlinkSync(real, home);
  expect(scrub(`${real}/a ${home}/b`, home)).toBe('~/a ~/b');
});

it.each([
  [
    `-p --resume ${id} --session-id=1 --model opus --foo=${key}`,
    '-p --resume *** --session-id=*** --model opus --foo=***',
  ],
  [`{"a":1} --settings=[1] ${'x'.repeat(300)}`, '<json 7 chars> --settings=<json 3 chars> <300 chars>'],
  ['-c mcp.headers=abc -c sandbox_mode=read-only --key', '-c mcp.headers=*** -c sandbox_mode=read-only --key'],
  ['--continue --prompt words', '--continue *** ***'],
])('masks the arguments of case %#', (args, masked) => expect(maskArgs(args.split(' ')).join(' ')).toBe(masked));

it('keeps the last launch and a bounded tail, and forwards a long line but for its end', () => {
  noteStderr('/a', 'x'.repeat(5000));
  expect(sent).toHaveLength(4872);
  noteStderr('/a', 'tail');
  expect(stderrTail('/a')).toBe(`${'x'.repeat(4092)}tail`);
  noteLaunch('/a', ['--resume', id], 5);
  expect([lastLaunch('/a'), stderrTail('/b')]).toEqual([{ at: 5, args: ['--resume', '***'] }, '']);
  expect(sent).not.toContain(id);
});

const pem = generateKeyPairSync('rsa', { modulusLength: 2048 }).privateKey.export({ type: 'pkcs8', format: 'pem' });

it.each([
  ['a token', `bad ${key}`, secret],
  ['a token at the edge of the tail', `${key}\n${'x'.repeat(4050)}`, secret],
  ['a token where a long line is cut', `${'x '.repeat(940)}${key} ${'y '.repeat(400)}`, secret],
  ['an endless header', `Authorization: ${secret.repeat(150)}`, secret],
  ['two key blocks', `${pem}${pem}`, String(pem).split('\n').slice(1, -2).join('')],
])('lets nothing out of %s, wherever its pieces end', (_, text, hidden) => {
  const fragments = hidden.match(/.{12}/g)!;
  for (const size of [1, 7, 64, 1000, 2049, 9000]) {
    let seen = '';
    for (const piece of `${text}\nnext line\n`.match(new RegExp(`.{1,${size}}`, 'gs'))!) {
      noteStderr(`/${size}`, piece);
      if (size > 7) seen += stderrTail(`/${size}`);
    }
    expect(fragments.filter((fragment) => (sent + seen).includes(fragment))).toEqual([]);
    expect(stderrTail(`/${size}`)).toMatch(/\nnext line\n$/);
  }
});

it('hears a new process though the last one left a key block open', () => {
  noteStderr('/a', String(pem).slice(0, 200));
  noteLaunch('/a', []);
  noteStderr('/a', 'not signed in');
  expect(stderrTail('/a')).toBe('[PRIVATE KEY REDACTED]not signed in');
});

it('keeps noise and spawn lines out of the log', () => {
  const lines = [['corvash', 'claude-noise'], ['codex-spawn'], ['corvash', 'map-error', 'noise']];
  expect(lines.map(diagLogWanted)).toEqual([false, false, true]);
});

it('writes only while its switch is on, and scrubs before it cuts', () => {
  const folder = folderWith({ 'diag.json': 'no json' });
  const [config, dir] = [createDiagConfig(join(folder, 'diag.json')), join(folder, 'diag')];
  const log = createNdjsonLogger({ dir, enabled: () => config.get().enabled, limits: { entry: 300, str: 50 } });
  config.set('true');
  log.write('stderr');
  expect(existsSync(dir)).toBe(false);
  config.set(true);
  expect(createDiagConfig(join(folder, 'diag.json')).get()).toEqual({ enabled: true });
  log.write('stderr', { text: [`${'x'.repeat(40)} jane.doe@example.org and more`] });
  log.write('many', { list: Array(30).fill('y'.repeat(40)) });
  const [file] = log.list();
  const lines = readFileSync(file!, 'utf8').trim().split('\n');
  expect(lines.map((line) => JSON.parse(line))).toMatchObject([
    { kind: 'stderr', text: [`${'x'.repeat(40)} <email> a…`] },
    { kind: 'many', truncated: true },
  ]);
  expect(statSync(file!).mode & 0o777).toBe(0o600);
});

it('rolls its files, and prunes only its own by age and total', () => {
  const old = 'diag-20200101-000000-0.ndjson';
  const dir = folderWith({ [old]: '', 'notes.ndjson': '' });
  for (const name of readdirSync(dir)) utimesSync(join(dir, name), 1, 1);
  const log = createNdjsonLogger({ dir, enabled: () => true, limits: { file: 400, total: 1000 } });
  log.write('first');
  expect([old, 'notes.ndjson'].map((name) => existsSync(join(dir, name)))).toEqual([false, true]);
  for (let line = 0; line < 40; line++) log.write('log', { text: 'x'.repeat(90) });
  expect(log.list().length).toBeGreaterThan(2);
  expect(Math.max(...log.list().map((file) => statSync(file).size))).toBeLessThanOrEqual(400);
  expect(log.totalBytes()).toBeLessThanOrEqual(1400);
});

it('writes a report with nothing personal in it', () => {
  const text = buildDiagnostics({
    ...{ appVersion: '1.2.3', platform: 'darwin', arch: 'arm64', now: 0, home: '/Users/jane' },
    shells: [
      { id: 'a', name: 'A', state: 'ok', version: '2.1.0', path: '/Users/jane/a', broken: true, recommended: '2.2.0' },
      { id: 'b', name: 'B', state: 'missing' },
    ],
    launch: { a: { at: 0, args: ['-p', id] } },
    stderr: { a: `${key} jane@example.org\n` },
    ...{ pathVar: '/usr/bin::/Users/jane/bin:/usr/bin', pathSep: ':' },
  });
  expect(text.split('\n\n')).toEqual([
    '# Lumivane Corvash diagnostics\ntime: 1970-01-01T00:00:00.000Z\nlumivane: 1.2.3\nos: darwin arm64',
    '## A (a)\nstate: ok\nversion: 2.1.0\npath: ~/a\ncompat: untested, known-broken, recommended 2.2.0\n' +
      'last launch: 1970-01-01T00:00:00.000Z  -p <id>\nstderr (last 4KB):\n*** <email>',
    '## B (b)\nstate: missing\nversion: -\npath: -\nlast launch: -\nstderr (last 4KB):\n(empty)',
    '## PATH (2 dirs)\n/usr/bin\n~/bin\n',
  ]);
});
