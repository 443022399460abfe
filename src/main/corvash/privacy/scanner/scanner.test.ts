import { generateKeyPairSync, hash, randomBytes } from 'node:crypto';
import { globSync, readFileSync } from 'node:fs';
import { createBase58check } from '@scure/base';
import { expect, it } from 'vitest';
import { PRIVACY_RULES, scan } from './index.ts';

const base58 = createBase58check((bytes: Uint8Array) => hash('sha256', bytes, 'buffer'));
const wallet = (...parts: (string | number)[]) =>
  base58.encode(
    Buffer.concat(parts.map((part) => (typeof part === 'number' ? randomBytes(part) : Buffer.from(part, 'hex')))),
  );
const body = (length: number) => 'Q7X2M9K4'.repeat(20).slice(0, length);
const hex = randomBytes(32).toString('hex');
const words = (count: number) => Array.from({ length: count }, (_, at) => ['lamp', 'river', 'oak'][at % 3]).join(' ');
const { privateKey, publicKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
const pem = (options: object) => (privateKey.export({ type: 'sec1', format: 'pem', ...options }) as string).trim();
const join = (...parts: string[]) => parts.join('');

/** The rule, what it finds, and the text around that. */
const FOUND: [string, string, string?][] = [
  ['private_key', pem({ type: 'pkcs8' }), 'a\n%\nb'],
  ['private_key', pem({ cipher: 'aes-128-cbc', passphrase: 'x' }), '%'],
  ['private_key', pem({}).replaceAll('\n', '\\n'), '"key": "%'],
  ...Object.entries({
    'sk-': 20,
    rk_live_: 16,
    ghs_: 36,
    github_pat_: 40,
    'glpat-': 20,
    ASIA: 16,
    AIza: 35,
    'xapp-': 10,
    hf_: 30,
    gsk_: 52,
    'xai-': 80,
    'pypi-': 160,
    dop_v1_: 64,
  }).map(([prefix, length]): [string, string, string] => ['api_key', prefix + body(length), 'API_KEY=%.']),
  ['api_key', `SG.${body(22)}.${body(43)}`],
  ['api_key', `${Buffer.from('{"alg":"HS256"}').toString('base64url')}.${body(12)}.${body(12)}`, 'Bearer %'],
  ['api_key', body(32), 'authorization: bearer %'],
  ['api_key', 'tr0ub4dor', 'mongodb+srv://me:%@db.internal.net/a'],
  ['api_key', `123456789:${body(35)}`],
  ['env_secret', 'open sesame', 'const dbPassword = "%";'],
  ['env_secret', 'opensesame', 'export DB_PASSWORD=% OTHER=1'],
  ['env_secret', 'opensesame', '{"client-secret": "%"}'],
  ['env_secret', body(21), 'token=%'],
  ['env_secret', 'open sesame', '{"数据库 password": "%"}'],
  ['env_secret', 'my password 1', '{"Wi-Fi password": "%"}'],
  ['env_secret', '/open(sesame)/', 'Set the env var DB_PASSWORD=%'],
  ['env_secret', 'open-sesame-open!', 'db:\n  DB_PASSWORD: %'],
  ['env_secret', body(21), 'const API_KEY = %;'],
  ['env_secret', body(21), 'const STORAGE_KEY = "%";'],
  ['env_secret', 'hunter2?x', 'The password: %. Keep it'],
  ['env_secret', 'hunter22', 'Wi-Fi 密码是%，别外传'],
  ['api_key', `hooks.slack.com/services/T${body(8)}/B${body(10)}/${body(24)}`, 'Post to https://% when done'],
  ['eth_key', `0x${hex}`, '私钥：%'],
  ['mnemonic', words(12), '助记词：%。'],
  ['mnemonic', words(24), 'Seed phrase: % more'],
  ['wif', wallet('80', 32)],
  ['wif', wallet('ef', 32, '01')],
  ['xprv', wallet('0488ade4', '00', 40, '00', 32)],
  ['xprv', wallet('04b2430c', '00', 40, '00', 32)],
  ['id_card', join('110105', '19491231', '002x'), '号码%。'],
  ['bank_card', join('4111', '111111111111')],
  ['phone', join('86', '13800', '138000'), '+%'],
  ['email', 'a.b+c@cs.uni.edu', 'Write to -%.'],
  ['email', 'li@163.com'],
];

it.each(FOUND)(
  'finds a %s, case %#, and tells only its length and first character',
  (rule, found, around = '见 % 。') =>
    expect(scan(around.replace('%', () => found))).toStrictEqual([{ rule, len: found.length, head: found[0] }]),
);

it.each([
  ['id_card', 18, '110105-19491231 002X'],
  ['bank_card', 16, '卡 2 4111 1111 1111 1111'],
  ['bank_card', 15, '3782-822463-10005'],
  ['phone', 13, '+86 138 0013 8000, 1'],
])('finds a %s in groups', (rule, len, text) => expect(scan(text)).toMatchObject([{ rule, len }]));

it.each([
  publicKey.export({ type: 'spki', format: 'pem' }) as string,
  pem({}).replace(/\n.*\n/s, '\nComment: a header that is long enough to pass for a body\n'),
  `task-${body(30)} sk-2024-notes-on-the-year-in-review xghp_${body(36)} AKIA${body(17)}`,
  'token = readToken(file), password = userPassword; KEY_PATH=/etc/ssl/a.pem API_KEY=your-key-here SECRET="xxxxxxxxxx"',
  `const STORAGE_KEY = 'side-bar:open', cacheKey = "user.settings"; {"key": "ctrl+shift+p"}`,
  'The password: required, at least 8 characters. { password: string } password: user.password 密码：请填写',
  'mysql://root:root@db.acme.org/x postgres://me:password@db Bearer YOUR_ACCESS_TOKEN_GOES_HERE',
  `tx hash 0x${hex} ${' '.repeat(48)} private 0x${'0'.repeat(64)}`,
  `mnemonic: ${words(13)}`,
  `${wallet('80', 32).slice(0, -6)}222222 ${wallet('0488b21e', '00', 40, '02', 32)} ${wallet('0488ade4', '00', 40, '02', 32)}`,
  '110105194912310021, 11010520010229002X, 4111111111111112, 3.4111111111111111, id_4111111111111111, 1767225600000',
  '12800138000, a13800138000, 2026-12-26 14:30:00, 4111 1111 1111 1111 1',
  'git@code.host:a/b a@b.example.org react@19.0.0-rc.one @scope/name a@12.words me@localhost',
])('keeps quiet about look-alike %#', (text) => expect(scan(text)).toEqual([]));

it('runs the named rules only, and stops at a hundred hits', () => {
  const mails = Array.from({ length: 300 }, (_, at) => `u${at}@uni.edu`).join(' ');
  expect(scan(mails)).toHaveLength(100);
  expect(scan(`${mails} 13800138000`, { rules: ['phone'] })).toMatchObject([{ rule: 'phone' }]);
});

it('sees nothing in the application’s own sources but quoted texts under a secret’s name', () => {
  const files = globSync('{src,packages/*/src}/**/*.{ts,tsx}').filter((file) => !/\.test\.tsx?$/.test(file));
  expect(files.length).toBeGreaterThan(1000);
  // Nothing tells `STORAGE_KEY = 'settings'` from a password.
  const undecidable = /(?:\b(?:const|let) \w+ = |key":|\bdata-\w+=)(['"]).*?\1/gi;
  const hitsIn = (text: string) => [
    ...scan(text, { rules: PRIVACY_RULES.filter((rule) => rule !== 'env_secret') }),
    ...scan(text.replace(undecidable, ''), { rules: ['env_secret'] }),
  ];
  expect(files.flatMap((file) => hitsIn(readFileSync(file, 'utf8')).map((hit) => ({ file, ...hit })))).toEqual([]);
});
