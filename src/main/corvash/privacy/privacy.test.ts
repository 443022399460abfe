import { statSync, symlinkSync, writeFileSync } from 'node:fs';
import type { KvEvent, PrivacySettings } from '@lumivane/core/channels';
import { expect, it } from 'vitest';
import { createSandbox } from '../../../../tests/harness/index.ts';
import { egress, egressOrWithhold, scanAtFiles } from './egress.ts';
import { createPrivacyGate } from './gate.ts';
import { createPrivacyStore } from './store.ts';

const key = `sk-${'a1'.repeat(12)}`;
const keyHit = { rule: 'api_key', len: key.length, head: 's' };

it('reports once, and without the content', () => {
  const events: KvEvent[] = [];
  const call = { source: 'queued', send: (event: KvEvent) => void events.push(event), block: true } as const;
  const file = { rule: 'secret_file', len: 1, head: '.' } as const;
  egress({ ...call, text: 'Nothing to see' });
  egress({ ...call, text: key, quiet: true });
  egress({ ...call, text: ['Use', key], hits: [file], msg: 'm' });
  expect(events).toStrictEqual([{ type: 'privacy_hit', source: 'queued', hits: [keyHit, file], msg: 'm' }]);
});

it('withholds while blocking is on, even when nobody can be told', () => {
  const fail = () => JSON.parse('{');
  const withholds = (text: string, block?: () => boolean) =>
    egressOrWithhold({ source: 'ask_answer', text, send: fail }, block);
  const verdicts = [
    withholds(key, () => true),
    withholds('Harmless', () => true),
    withholds(key),
    withholds(key, fail),
  ];
  expect(verdicts).toEqual([true, false, false, false]);
});

it.each([
  ['看 @..a.md:12，再看 @..a.md。', ['api_key']],
  ['@"b c/.env"', ['secret_file', 'env_secret']],
  ['@link.txt', ['secret_file']],
  ['@../outside', ['api_key']],
  ['看。@..a.md#L1-2', ['api_key']],
  ['**see @..a.md**', ['api_key']],
  ['@binary @large @missing @"b c" me@..a.md', []],
  ['@wide.txt', ['api_key']],
  ['(The user uploaded files, now saved in the project: uploads/a.txt, uploads/my keys (1).txt.)', ['api_key']],
])('scans the files that %s mentions', (text, rules) => {
  const sandbox = createSandbox();
  sandbox.write({
    ...{ 'p/..a.md': key, 'p/b c/.env': 'DB_PASSWORD=opensesame', 'p/a.pem': 'words', outside: key },
    ...{ 'p/uploads/a.txt': 'words', 'p/uploads/my keys (1).txt': key, 'p/uploads/other.txt': key },
    ...{ 'p/binary': `\0 ${key}`, 'p/large': key.padEnd(256 * 1024 + 1) },
  });
  writeFileSync(sandbox.path('p/wide.txt'), `\ufeff${key}`, 'utf16le');
  symlinkSync('a.pem', sandbox.path('p/link.txt'));
  expect(scanAtFiles(text, sandbox.path('p')).map(({ rule }) => rule)).toEqual(rules);
});

it('holds a message until an answer that the settings allow, or a stop', async () => {
  let settings: PrivacySettings = { block: true };
  const gate = createPrivacyGate(() => settings);
  const stop = new AbortController();
  const held = [
    gate.hold('a', '1'),
    gate.hold('a', '2'),
    gate.hold('b', '3', stop.signal),
    gate.hold('b', '4', AbortSignal.abort()),
  ];
  const answers = [
    gate.decide('b', '1', 'cancel'),
    ...['yes', 'send', 'local'].map((choice) => gate.decide('a', '1', choice)),
  ];
  settings = { block: false };
  answers.push(gate.decide('a', '1', 'send'), gate.decide('a', '1', 'cancel'));
  expect(answers).toEqual(['gone', 'bad', 'blocked', 'nolocal', 'ok', 'gone']);
  gate.cancel('a');
  expect(gate.pending()).toEqual([{ sid: 'b', id: '3' }]);
  stop.abort();
  expect(await Promise.all(held)).toEqual(['send', 'cancel', 'cancel', 'cancel']);
});

it('changes only the settings that are given and valid', () => {
  const file = createSandbox().path('corvash/privacy.json');
  const store = createPrivacyStore(file);
  store.set({ block: true, local: 'tiny' });
  store.set({ block: 'no', local: 'a\nb' });
  expect([store.get(), statSync(file).mode & 0o777]).toEqual([{ block: true, local: 'tiny' }, 0o600]);
  expect(store.set({ local: null })).toStrictEqual({ block: true });
});
