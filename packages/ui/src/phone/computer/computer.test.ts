/*
 * Pins down what the readers of links, filters and kept records accept, cut or drop, and how
 * pairing walks through its addresses. Tables pair an input with its result, while pairing runs
 * against an injected askToPair, so it sends no request. Ages count from one fixed NOW and don't
 * depend on the clock.
 */
import { expect, it } from 'vitest';
import { pairComputer } from './host.ts';
import { readRemoteLink } from './links.ts';
import { normalizeHistoryRows, normalizePreview, parseChatFilter, readDrafts, relativeAge } from './records.ts';

const NOW = Date.parse('2026-05-05T12:00:00Z');

// A time ahead of NOW counts as zero seconds old, and units round down: 7199 seconds are almost
// two hours and still read as one.
it.each([
  [-5, '刚才'],
  [59, '刚才'],
  [61, '1 分钟'],
  [7199, '1 小时'],
  [25 * 3600, '1 天'],
  [49 * 3600, '2 天'],
])('calls %i seconds ago "%s"', (seconds, label) => {
  expect(relativeAge(new Date(NOW - seconds * 1000).toISOString(), NOW)).toBe(label);
});

it.each([
  ['{', { kind: 'live' }],
  ['{"kind":"project"}', { kind: 'live' }],
  ['{"kind":"project","key":"/a"}', { kind: 'live', project: '/a' }],
  ['{"kind":"status","st":"busy"}', { kind: 'live', st: 'running' }],
  ['{"kind":"live","st":"constructor","project":3}', { kind: 'live' }],
  ['{"kind":"archived","key":"/a"}', { kind: 'archived' }],
])('reads the filter %s', (stored, filter) => expect(parseChatFilter(stored)).toEqual(filter));

it('takes of the kept records only what fits', () => {
  // Of two rows with the same id the first stays. '../b' fails the id pattern, and a numeric
  // project is dropped without its row.
  const rows = [
    { id: 'a', title: 'First' },
    { id: 'a', title: 'Again' },
    { id: '../b' },
    null,
    { id: 'c', project: 1 },
  ];
  expect(normalizeHistoryRows(rows)).toEqual([
    { id: 'a', title: 'First' },
    { id: 'c', title: '' },
  ]);
  expect(relativeAge('yesterday', NOW)).toBe('');
  expect(normalizePreview({ id: 'a'.repeat(129), lines: [] })).toBeNull();
  expect(normalizePreview({ id: 'a', lines: [' '], turns: [{ role: 'system', text: 'x' }] })).toEqual({
    id: 'a',
    title: '',
    lines: [],
  });
  // These 9003 characters are cut to their last 6000, so the closing 'end' has to survive.
  const long = normalizePreview({ id: 'a', lines: [], turns: [{ role: 'user', text: `${'x'.repeat(9000)}end` }] });
  expect(long?.turns?.[0]).toMatchObject({ clipped: true, text: expect.stringMatching(/end$/) });
  const preview = { id: 'a', title: '', lines: [] };
  const draft = { id: 'a', preview, text: 'hi', command: 'ABCDEFGHIJKLMNOP' };
  // Sixteen lowercase letters and digits pass as a command; the capitals above cost that draft its
  // command, but not its text.
  const sent = { ...draft, command: 'abcdefghijklmn12', at: 4 };
  expect(readDrafts({ ...draft, others: [sent, { ...draft, id: 'b' }, { ...draft, text: '' }] })).toEqual([
    { id: 'a', preview, text: 'hi' },
    sent,
  ]);
});

// A plus sign in a query reads as a space, so 123+456 still yields six digits. Addresses come out
// in the order l, t, u, whatever their order in the link.
it.each([
  ['lumivane://zarize/.vibe%3A%3Aa-1', { chat: '.vibe::a-1' }],
  ['lumivane://zarize/%', { chat: undefined }],
  ['lumivane://remote?c=12345&l=http%3A%2F%2Fa%3A1', null],
  ['lumivane://remote?c=123456', null],
  [
    'lumivane://remote?c=123+456&u=https%3A%2F%2Fp&l=http%3A%2F%2Fa%3A1&t=https%3A%2F%2Ft&h=Mac',
    {
      code: '123456',
      urls: ['http://a:1', 'https://t', 'https://p'],
      name: 'Mac',
    },
  ],
])('reads the link %s', (link, meaning) => expect(readRemoteLink(link)).toEqual(meaning));

it('tries the next address after a fault, but not after a refused code', async () => {
  const asked: string[] = [];
  // No answer and a 500 both lead on to the next address; the 403 ends the round, so 'd' must not
  // be asked.
  const answers: Record<string, { status: number; refused: string } | null> = {
    a: null,
    b: { status: 500, refused: '' },
    c: { status: 403, refused: 'wrong code' },
  };
  const askToPair = async (base: string) => {
    asked.push(base);
    return answers[base]!;
  };
  await expect(pairComputer(['a', 'b', 'c', 'd'], '123456', { askToPair })).rejects.toThrow('wrong code');
  expect(asked).toEqual(['a', 'b', 'c']);
});
