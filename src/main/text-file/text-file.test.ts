/*
 * Checks that rewriting a text file touches only the bytes of what was edited, by comparing whole
 * byte sequences in several encodings. Each row of the first table gives the bytes before, an edit
 * of the decoded text and the bytes after. The other tables cover changes that must be refused and
 * the replacement of a whole file.
 */
import { setLang } from '@lumivane/core/i18n';
import iconv from 'iconv-lite';
import { expect, it } from 'vitest';
import { textFile, wholeText, withText } from './index.ts';

// The refusals are matched by their English wording, so the language has to be set before one is
// thrown.
setLang('en');

/**
 * A string part becomes its UTF-8 bytes and a list is taken byte for byte, so `'caf', [0xe9]`
 * gives 63 61 66 e9. That lets a row put damaged or foreign bytes between readable text.
 */
const bytesOf = (...parts: (string | number[])[]) =>
  Buffer.concat(parts.map((part) => (typeof part === 'string' ? Buffer.from(part) : Buffer.from(part))));
/**
 * Writes no byte order mark, so the UTF-16 row puts ff fe in front itself.
 */
const utf16 = (text: string) => [...Buffer.from(text, 'utf16le')];
const inOld = (encoding: string) => (text: string) => [...iconv.encode(text, encoding)];
const gb18030 = inOld('gb18030');
const latin1 = inOld('latin1');
const shiftJis = inOld('shift_jis');

it.each([
  [
    'GB18030',
    [gb18030('这是标题\r\n字幕a\r\n')],
    (text: string) => text.replace('幕a', '幕文a'),
    [gb18030('这是标题\r\n字幕文a\r\n')],
  ],
  [
    'Latin-1',
    [latin1('Größe der Straße\r\nMüller\r\n')],
    (text: string) => `${text.replace('Müller', 'Müller, schön')}Übung`,
    [latin1('Größe der Straße\r\nMüller, schön\r\nÜbung')],
  ],
  [
    'another statement of its encoding',
    [latin1('\\usepackage[latin1]{inputenc}\r\nGröße\r\n')],
    (text: string) => text.replace('latin1', 'utf8'),
    ['\\usepackage[utf8]{inputenc}\r\nGröße\r\n'],
  ],
  [
    'UTF-8, whatever it says',
    ['<title>Größe</title>'],
    (text: string) => `${text}<meta charset="gbk">é`,
    ['<title>Größe</title><meta charset="gbk">é'],
  ],
  [
    'Shift-JIS that is damaged',
    [shiftJis('これは古いファイルです。'), [0xff], shiftJis('文字\n次の行\n')],
    (text: string) => text.replace('文字', '文字と絵').replace('次', '前'),
    [shiftJis('これは古いファイルです。'), [0xff], shiftJis('文字と絵\n前の行\n')],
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
  // Spread into plain arrays, so that only the byte values count and not whether a Buffer or a
  // Uint8Array came back.
  expect([...edited]).toEqual([...bytesOf(...(after as unknown as string[]))]);
  // Editors know one kind of line end only.
  expect(withText(file, edit(file.text).replace(/\r\n?/g, '\n'))).toEqual(edited);
});

it.each([
  ['a letter that its encoding lacks', latin1('Größe der Straße'), 'Größe der Straße: 5 → ř', 'has no “→ ř”'],
  ['whatever its encoding may be', latin1('più'), 'più!', 'isn’t certain'],
])('refuses %s', (_, bytes, text, reason) => {
  const file = textFile(Uint8Array.from(bytes));
  expect(() => withText(file, text)).toThrow(reason);
  // An encoding other than plain UTF-8 sends wholeText through withText, so it has to refuse for
  // the same reason rather than fall back to UTF-8.
  expect(() => wholeText(file.bytes, text)).toThrow(reason);
  // The same text is accepted even in an uncertain encoding: certainty is asked for only once a
  // line differs.
  expect([...withText(file, file.text)]).toEqual(bytes);
});

it.each([
  ['a file in its own encoding', latin1('Größe der Straße\r\nalt'), 'neu: ü\nalt', latin1('neu: ü\r\nalt')],
  ['one that is no text', [0, 1, 0xfe], 'ü', [...Buffer.from('ü')]],
])('replaces %s', (_, bytes, text, after) => {
  // Buffer.from takes both kinds of result. A returned string is written as UTF-8, where ü is c3
  // bc, while the Latin-1 file keeps its single byte fc.
  expect([...Buffer.from(wholeText(Uint8Array.from(bytes), text))]).toEqual(after);
});
