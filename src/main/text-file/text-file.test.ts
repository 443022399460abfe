import { expect, it } from 'vitest';
import { textFile, withText } from './index.ts';

const bytesOf = (...parts: (string | number[])[]) =>
  Buffer.concat(parts.map((part) => (typeof part === 'string' ? Buffer.from(part) : Buffer.from(part))));
const utf16 = (text: string) => [...Buffer.from(text, 'utf16le')];
const [zi, mu, wen] = [
  [0xd7, 0xd6],
  [0xc4, 0xbb],
  [0xce, 0xc4],
];

it.each([
  [
    'GB18030',
    [zi, mu, '\r\n', mu, 'a\r\n'],
    (text: string) => text.replace('幕a', '幕文a'),
    [zi, mu, '\r\n', mu, wen, 'a\r\n'],
  ],
  [
    'a mark and Windows line ends',
    [[0xef, 0xbb, 0xbf], '一\r\n二\r\n'],
    (text: string) => text.replace('二', '三'),
    [[0xef, 0xbb, 0xbf], '一\r\n三\r\n'],
  ],
  ['line ends of all kinds', ['1\r\n2\n3\r4\r\n5'], (text: string) => text.replace('3', '3!'), ['1\r\n2\n3!\r4\r\n5']],
  ['new lines', ['1\r\n2\r\n'], (text: string) => `0\n${text}3\n4`, ['0\r\n1\r\n2\r\n3\r\n4']],
  ['a last line that gets one more', ['1\n2'], (text: string) => `${text}\n3`, ['1\n2\n3']],
  ['less lines', ['1\r\n2\n3\r\n'], () => '1\n3', ['1\r\n3']],
  ['nothing', [[0xef, 0xbb, 0xbf]], () => '二', [[0xef, 0xbb, 0xbf], '二']],
  [
    'UTF-16',
    [[0xff, 0xfe], utf16('一\r\n二')],
    (text: string) => text.replace('二', '三'),
    [[0xff, 0xfe], utf16('一\r\n三')],
  ],
  [
    'half a character',
    ['清晨的雾还没有散，渡口', [0xe5, 0xb7], '\n二\n'],
    (text: string) => text.replace('二', '三'),
    ['清晨的雾还没有散，渡口', [0xe5, 0xb7], '\n三\n'],
  ],
  // Neither UTF-8 nor GB18030, as Western systems once wrote.
  [
    'another encoding',
    ['caf', [0xe9], ' au lait\nf', [0xea], 'te\n'],
    (text: string) => text.replace('lait', 'laid'),
    ['caf', [0xe9], ' au laid\nf', [0xea], 'te\n'],
  ],
] as const)('changes only what was changed in a file with %s', (_, before, edit, after) => {
  const file = textFile(bytesOf(...(before as unknown as string[])));
  const edited = withText(file, edit(file.text));
  expect([...edited]).toEqual([...bytesOf(...(after as unknown as string[]))]);
  // Editors know one kind of line end only.
  expect(withText(file, edit(file.text).replace(/\r\n?/g, '\n'))).toEqual(edited);
});
