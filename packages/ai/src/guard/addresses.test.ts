import { expect, test } from 'vitest';
import {
  isPrivateHost,
  isPrivateIp,
  isProtectedPath,
  normalizeAbsPath,
  parseIpv4,
  parseIpv6,
  redact,
} from './index.ts';

const words = (text: string) => text.split(/\s+/);

test('reads addresses in every notation', () => {
  expect(words('127.1 2130706433 0x7f.0.0.01. 0177.0x.1').map(parseIpv4)).toEqual(Array(4).fill(0x7f000001));
  expect(words('08 1.2.3.4.5 256.1 1.2.3.256 1..2 a').map(parseIpv4)).toEqual(Array(6).fill(null));
  expect(parseIpv6('[::FFFF:10.0.0.1%en0]')).toEqual([0, 0, 0, 0, 0, 0xffff, 0xa00, 1]);
  expect(words('1::2::3 1:2:3:4::5:6:7:8 1:2 ::12345 ::1.2.3.256').map(parseIpv6)).toEqual(Array(5).fill(null));
});

test('tells private hosts from public ones', () => {
  const inside =
    words(`localhost a.LOCALHOST. router metadata.google.internal 0 10.1 172.31.0.1 169.254.169.254 198.18.0.1
    ::1 ::ffff:10.0.0.1 64:ff9b::7f00:1 2002:c0a8:1:: fd00::1 fe80::1%en0 a.127.0.0.1.nip.io a-10-0-0-1.sslip.io`);
  const outside = words(
    'example.org 8.8.8.8 172.32.0.1 ::ffff:8.8.8.8 2606:4700::1 8.8.8.8.nip.io internal.example.com',
  );
  expect([...inside, ...outside].filter(isPrivateHost)).toEqual(inside);
  expect(isPrivateIp('198.18.0.1', { resolved: true })).toBe(false);
});

test('normalises paths', () => {
  const paths = ['../x', '/../y/./z/', 'C:\\A\\..\\b', '~/x', '', 'a\0'];
  expect(paths.map((path) => normalizeAbsPath(path, '/a/b'))).toEqual(['/a/x', '/y/z', 'c:/b', null, null, null]);
});

test('knows protected places in the spellings that file systems accept', () => {
  const guarded = words('.git/config a/.claude/x .mcp.json ~/.SSH/id C:\\p\\.git.\\hooks GIT~1/config .git::$INDEX/x');
  expect([...guarded, ...words('.gitignore .github/ci.yml src/git/a.ts')].filter(isProtectedPath)).toEqual(guarded);
});

test.each([
  ['API_KEY=abc123 next', 'API_KEY=*** next'],
  ['{"password": "a \\"b", "max_tokens": 5}', '{"password": "***", "max_tokens": 5}'],
  ['Authorization: Basic dTpw', 'Authorization: ***'],
  [`used sk-${'a'.repeat(20)} at https://me:pw@host/x`, 'used *** at https://me:***@host/x'],
  ['an ordinary task-description: 3 tokens', 'an ordinary task-description: 3 tokens'],
])('redacts %j', (text, masked) => expect(redact(text)).toBe(masked));
