import { expect, it } from 'vitest';
import type { HistoryItem } from '../../history/index.ts';
import { degrade, redactItems } from './index.ts';

const says = (text: string): HistoryItem => ({ kind: 'assistant', text });
const runs = (id: string, command = id): HistoryItem => ({ kind: 'call', id, tool: 'Bash', shell: { command } });
const gives = (id: string, text: string): HistoryItem => ({ kind: 'result', id, text });

it('pairs each command with its result, drops strays, and joins the texts between', () => {
  const history = [says('a'), gives('1', 'early'), runs('1'), runs('2'), runs('3'), runs('1'), gives('2', '')];
  history.push(gives('1', 'again'), gives('9', 'stray'), { ...says('b'), at: 5 }, { ...says('c'), at: 6 });
  const before = structuredClone(history);
  const { items, report } = degrade(history);
  expect(items).toEqual([
    ...[says('a'), runs('1'), gives('1', 'early'), runs('2'), gives('2', '')],
    ...[runs('3'), gives('3', '[no output was recorded]'), { ...says('b\n\nc'), at: 5 }],
  ]);
  expect(report).toMatchObject({ missingResults: 1, orphanResults: 1, degradedTools: {} });
  expect(history).toEqual(before);
});

it('shows any other tool as text in fences that its output cannot close', () => {
  const { items, report } = degrade([
    { kind: 'call', id: '1', tool: 'constructor', input: { path: 'a.md' } },
    { kind: 'result', id: '1', text: '```\n', isError: true },
    { kind: 'call', id: '2', tool: 'Grep' },
  ]);
  const header = '[Earlier tool call from the previous session, shown as text because this tool is not available here:';
  const lines = [`${header} constructor]`, '```json', '{', '  "path": "a.md"', '}', '```', '[Tool result (error)]'];
  lines.push(
    '````',
    '```',
    '',
    '````',
    '',
    `${header} Grep]`,
    '[Tool result]',
    '```',
    '[no output was recorded]',
    '```',
  );
  expect(items).toEqual([says(lines.join('\n'))]);
  expect(report.degradedTools).toEqual({ constructor: 1, Grep: 1 });
});

it('cuts long output between characters, and keeps the pictures that fit', () => {
  const picture = (kib: number) => `data:image/png;base64,${Buffer.alloc(kib * 1024).toString('base64')}`;
  const images = [picture(10), picture(400), 'https://example.org/a.png', picture(10), picture(5)];
  const { items, report } = degrade(
    [{ kind: 'user', text: 'before', tag: 'summary', images }, runs('1'), gives('1', '潮'.repeat(30_000))],
    { imageBytes: 100 * 1024, imagesTotalBytes: 15 * 1024 },
  );
  expect(items[0]).toMatchObject({ text: expect.stringMatching(/^\[Summary .*]\nbefore$/) });
  expect(items[0]).toHaveProperty('images', [picture(10), picture(5)]);
  expect(items[2]).toEqual(gives('1', `${'潮'.repeat(21_845)}\n[... truncated 24465 bytes]`));
  expect(report).toMatchObject({ imagesOverLimit: 3, truncatedOutputs: 1 });
});

it('mends half a character, which is no secret', async () => {
  expect(await redactItems([gives('1', '😀😀'.slice(0, 3))])).toEqual({ items: [gives('1', '😀\uFFFD')], redacted: 0 });
});

it('masks a secret wherever it stands', async () => {
  const key = `ghp_${'a1B2c3D4e5F6'.repeat(3)}`;
  const { items, redacted } = await redactItems([
    { kind: 'user', text: `use ${key}` },
    { kind: 'user', text: '把说明写清楚' },
    runs('1', `curl -H "Authorization: Bearer ${key}"`),
    gives('1', `API_TOKEN=${key}`),
    { kind: 'call', id: '2', tool: 'Write', input: { edits: [{ text: key, line: 3 }, null] } },
    says(key),
  ]);
  expect(JSON.stringify(items)).not.toContain('a1B2');
  expect(items[4]).toHaveProperty('input', { edits: [{ text: '***', line: 3 }, null] });
  expect(redacted).toBe(5);
});

it('keeps source code as it is, apart from keys that stand in it', async () => {
  const code = [
    ...['var keys = {};', 'const token = next();', 'if (event.key === "Enter") monkey = getAccountV2Token;'],
    ...['const tokenKey = sha256HashOfPassword1;', 'apiKey: process.env.API_KEY_V2,', 'cookie: req.headers.cookie,'],
    ...[`  Authorization: \`Bearer \${token}\`,`, '.sk-folding-cube {}', '// Basic authentication'],
    ...[`db://\${user}:\${password}@host`, "text.includes('-----BEGIN PRIVATE KEY-----');", 'next();'],
  ].join('\n');
  const random = 'q7Zt41mKx9Vb2LrP8sWd';
  const { items, redacted } = await redactItems([gives('1', code), gives('2', `API_KEY=${random}\nkey: "${random}"`)]);
  expect(items).toEqual([gives('1', code), gives('2', 'API_KEY=***\nkey: "***"')]);
  expect(redacted).toBe(1);
});
