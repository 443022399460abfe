import { globSync, readFileSync } from 'node:fs';
import { toolOutput } from '../src/main/corvash/output/index.ts';
import { scan } from '../src/main/corvash/privacy/scanner/index.ts';
import { median, timed } from './measuring.ts';

const MEGABYTE = 2 ** 20;
const BEGIN = `${'-'.repeat(5)}BEGIN PRIVATE KEY${'-'.repeat(5)}`;
const HOSTILE = [
  ...[
    'sk-',
    ' sk-abc',
    ' ghp_',
    'AKIA ',
    BEGIN,
    `${BEGIN} `,
    `${BEGIN}${'中'.repeat(260)}\n`,
    `${`${BEGIN}:`.repeat(500)}-----END `,
    'eyJ',
    'eyJ.',
    ' eyJaaaaaaaaaa.',
  ],
  ...['@', 'a@', 'a@b.', 'ab@1.2.cd ', 'KEY=', 'API_KEY=a', 'API_KEY=a ', 'KEY="', '"key":', `${'a'.repeat(1000)} `],
  ...[
    `K${'z'.repeat(51)} `,
    `xprv${'z'.repeat(107)} `,
    'Bearer ',
    `Bearer ${'a'.repeat(30)} `,
    'postgres://',
    'redis://a:',
  ],
  ...['123456789:', '0x', `private ${'a'.repeat(63)} `, 'mnemonic one two three ', '110105 19491231 '],
];

/** Flat, as a text is that came from a file or a page. */
const filled = (piece: string, length = MEGABYTE) =>
  Buffer.from(piece.repeat(length / piece.length + 1).slice(0, length)).toString();

async function timeOf(work: (text: string) => unknown, text: string): Promise<number> {
  const times: number[] = [];
  for (let round = 0; round < 5; round++) times.push(await timed(() => work(text)));
  return median(times);
}

async function slowest(pieces: string[]) {
  const times: [number, string][] = [];
  for (const piece of pieces) times.push([await timeOf(scan, filled(piece)), JSON.stringify(piece.slice(0, 16))]);
  const [value, piece] = times.sort(([a], [b]) => b - a)[0]!;
  return { value, piece };
}

export default async function* hubTextsBench() {
  const read = (pattern: string) =>
    globSync(pattern)
      .map((file) => readFileSync(file, 'utf8'))
      .join('');
  const ordinary = await slowest([
    read('packages/core/guide/all.*.md'),
    read('packages/ai/src/**/index.ts'),
    '7',
    '1234 ',
    '12-',
  ]);
  yield {
    name: `scanning 1 MB of ordinary text, at worst ${ordinary.piece}`,
    value: ordinary.value,
    unit: 'ms',
    aim: 50,
  };
  const hostile = await slowest(HOSTILE);
  yield {
    name: `scanning 1 MB of hostile text, at worst ${hostile.piece}`,
    value: hostile.value,
    unit: 'ms',
    aim: 100,
  };

  const [one, four] = [
    await timeOf(toolOutput, filled('ab12')),
    await timeOf(toolOutput, filled('ab12', 4 * MEGABYTE)),
  ];
  yield { name: 'redacting 1 MB without a blank', value: one, unit: 'ms' };
  yield { name: 'redacting 4 MB, against four times that', value: four, baseline: 4 * one, unit: 'ms', aim: 1.5 };
}
