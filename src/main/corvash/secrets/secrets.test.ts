/*
 * Feeds the maskers made-up secrets, ordinary text and megabyte-long repeats. Sure secrets must
 * fall to `redactTokens` alone, while plain assignments are left to `redactOutput`, so that source
 * code stays as it is.
 */
import { generateKeyPairSync } from 'node:crypto';
import { expect, it } from 'vitest';
import { hasSecretShape, redactOutput, redactTokens } from './index.ts';

const body = 'Ab3'.repeat(10);
/**
 * Its first 50 characters hold the opening line and some of the body but no end line. Such a cut
 * block is masked up to the end of the text.
 */
const pem = generateKeyPairSync('ed25519').privateKey.export({ type: 'pkcs8', format: 'pem' }) as string;
const webToken = `${Buffer.from('{"alg":"none"}').toString('base64url')}.${body}.`;

it.each([
  [`a\n${pem}b`, 'a\n[PRIVATE KEY REDACTED]\nb'],
  [`a\n${pem.slice(0, 50)}`, 'a\n[PRIVATE KEY REDACTED]'],
  ['+ cookie: a=b; c\nnext', '+ cookie: ***\nnext'],
  ['db://me:hunter2@host/a', 'db://me:***@host/a'],
  [`curl -H "Authorization: Bearer ${body}" x`, 'curl -H "Authorization: Bearer ***" x'],
  [`-${webToken}`, '-***'],
  [JSON.stringify(`a\nsk-${body}\t${webToken}`), JSON.stringify('a\n***\t***')],
  ...['sk-', 'rk_live_', 'ghp_', 'github_pat_', 'glpat-', 'xoxb-', 'AIza'].map((start) => [
    `k("${start}${body}")`,
    'k("***")',
  ]),
])('masks a sure secret, case %#', (text, masked) => {
  // Masking a masked text again must change nothing, so `***` may not itself pass for a secret.
  expect([redactTokens(text), redactTokens(masked)]).toEqual([masked, masked]);
  // `hasSecretShape` has no pattern for a cookie header, so that case alone gives false.
  expect(hasSecretShape(text)).toBe(!text.includes('cookie'));
});

it('masks assignments in output, but not in code', () => {
  const code = 'export my_password = "a b"; x=SESSION_ID=1';
  expect([redactTokens(code), redactOutput(code)]).toEqual([code, 'export my_password = ***; x=SESSION_ID=***']);
  const listing = 'total 8\nmonkey.txt tokenizer.py task-list-of-things https://a.example:8080/?q=1';
  expect([redactOutput(listing), hasSecretShape(listing), hasSecretShape('http://a/?x-auth=1')]).toEqual([
    listing,
    false,
    true,
  ]);
});

// A quadratic pattern takes minutes on these.
it.each(['ab12', 'TOKEN', 'eyJabcde-', '://a:', 'Bearer ', ' ', '-', 'KEY_=" ', '&key', 'a=', '-----BEGIN '])(
  'gets through a megabyte of %j',
  (piece) => {
    // `repeat` drops the fraction: `TOKEN` goes in 209,715 times, one character short of 2 ** 20.
    const text = piece.repeat(2 ** 20 / piece.length);
    expect(() => [redactOutput(text), hasSecretShape(text)]).not.toThrow();
  },
);
