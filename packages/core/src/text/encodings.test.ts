/*
 * Encodes text in encodings older than Unicode with `iconv-lite` and checks that `encodingOf` and
 * `decodeText` find the way back from the bytes alone. Most samples are message strings read out
 * of zod's locale files; the rest are short cases written here. The cases part what must be
 * certain from what must stay in doubt, and what a file rightly says of itself from a mere example
 * in its text.
 */
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import iconv from 'iconv-lite';
import { expect, it } from 'vitest';
import { decodeText, encodingOf } from './decode.ts';

const require = createRequire(import.meta.url);

/** Real sentences in a language, of those that the encoding can hold. */
function sentences(language: string, encoding: string): string[] {
  // The locale is read as source, not run, so the quotes and any `${…}` stay in the samples, which
  // does no harm to a comparison of texts.
  const texts = readFileSync(require.resolve(`zod/v4/locales/${language}.js`), 'utf8').match(/"[^"\n]+"|`[^`\n]+`/g);
  // A letter that the encoding lacks comes back from iconv as another sign, so the round trip
  // drops that sentence. Those in pure ASCII go too, as they read alike in nearly every encoding
  // here.
  return texts!.filter(
    (text) => /[^\0-\x7f]/.test(text) && iconv.decode(iconv.encode(text, encoding), encoding) === text,
  );
}

it.each([
  ['zh-CN', 'gb18030'],
  ['zh-TW', 'big5'],
  ['ja', 'shift_jis'],
  ['ja', 'euc-jp'],
  ['ko', 'euc-kr'],
  ['ru', 'windows-1251'],
  ['ru', 'koi8-r'],
  ['ru', 'ibm866'],
  ['ru', 'iso-8859-5'],
  ['uk', 'windows-1251'],
  ['bg', 'windows-1251'],
  ['de', 'windows-1252'],
  ['fr', 'windows-1252'],
  ['fr', 'macintosh'],
  ['es', 'windows-1252'],
  ['pt', 'windows-1252'],
  ['sv', 'windows-1252'],
  ['da', 'windows-1252'],
  ['fi', 'windows-1252'],
  ['is', 'windows-1252'],
  ['ca', 'windows-1252'],
  ['pl', 'windows-1250'],
  ['pl', 'iso-8859-2'],
  ['cs', 'windows-1250'],
  ['hu', 'windows-1250'],
  ['sl', 'windows-1250'],
  ['hr', 'windows-1250'],
  ['el', 'windows-1253'],
  ['tr', 'windows-1254'],
  ['ar', 'windows-1256'],
  ['lt', 'windows-1257'],
  ['th', 'windows-874'],
])('reads %s in %s, long or short, also where it was cut', (language, encoding) => {
  const all = sentences(language, encoding);
  const text = all.join('\n');
  const bytes = iconv.encode(text, encoding);
  expect([decodeText(bytes), encodingOf(bytes).isCertain]).toEqual([text, true]);
  // Without blanks the whole text is one word to `sampleOf` in guess-encoding.ts, which takes only
  // 1000 bytes of a word and may cut its last character.
  const paragraph = text.replace(/\s/g, '').repeat(9);
  expect(decodeText(iconv.encode(paragraph, encoding))).toBe(paragraph);
  // The last byte is a closing quote, so two bytes less also cut into the character before it.
  // Half a character may leave one U+FFFD at the end, and the rest must be intact.
  expect(text).toContain(decodeText(bytes.subarray(0, -2)).replace(/\ufffd$/, ''));
  // A single sentence may leave a doubt, and then nobody writes.
  const wrong = all.filter((sentence) => {
    const alone = iconv.encode(sentence, encoding);
    return encodingOf(alone).isCertain && decodeText(alone) !== sentence;
  });
  expect(wrong).toEqual([]);
});

const latin1 = (text: string) => iconv.encode(text, 'latin1');
const preamble = (encoding: string) => `\\documentclass{article}\n\\usepackage[${encoding}]{inputenc}\n`;

it.each([
  ['a single umlaut', latin1('für'), 'windows-1252', 'für'],
  ['one Chinese word', iconv.encode('渡口', 'gb18030'), 'gb18030', '渡口'],
  ['TeX that says so', iconv.encode(`${preamble('latin2')}č`, 'iso-8859-2'), 'iso-8859-2', `${preamble('latin2')}č`],
  ['TeX in ASCII', latin1(preamble('ansinew')), 'windows-1252', preamble('ansinew')],
  ['TeX that is UTF-8 by now', Buffer.from(`${preamble('latin1')}ü`), 'utf-8', `${preamble('latin1')}ü`],
  ['a script', iconv.encode('# -*- coding: koi8-r -*-\n# да', 'koi8-r'), 'koi8-r', '# -*- coding: koi8-r -*-\n# да'],
  [
    'Chinese words about Latin letters',
    iconv.encode(`${preamble('latin1')}这一行说明文件用的是什么编码，老的文档里常常能看到。`, 'gb18030'),
    'gb18030',
    `${preamble('latin1')}这一行说明文件用的是什么编码，老的文档里常常能看到。`,
  ],
])('knows %s', (_, bytes, name, text) => {
  expect([encodingOf(bytes).name, decodeText(bytes)]).toEqual([name, text]);
});

it.each(['1\r\n字幕\r\n', '渡口', '李明'])('is certain of a Chinese text as short as %j', (text) => {
  expect(encodingOf(iconv.encode(text, 'gb18030'))).toMatchObject({ name: 'gb18030', isCertain: true });
});

it.each([
  ['DOS', 'Größe der Straße; Müller', 'cp850'],
  ['DOS', 'Où est la clé ? Je ne sais pas où il est allé', 'cp850'],
  ['a single word', 'ВНИМАНИЕ\n'.repeat(3), 'koi8-r'],
  ['a Russian word that could be Chinese', 'Ёлка', 'koi8-r'],
  ['a Thai one', 'สวัสดี', 'windows-874'],
  ['a Japanese one', '音楽', 'euc-jp'],
  ['a few signs', '5 ℃\n'.repeat(3), 'gb18030'],
  ['half-width letters', 'ﾃｽﾄ', 'shift_jis'],
])('is not certain of %s', (_, text, encoding) => {
  // Only the doubt is checked, not the name. Repeating a line adds nothing, as `sampleOf` takes
  // each word once.
  expect(encodingOf(iconv.encode(text, encoding)).isCertain).toBe(false);
});

it.each(['const page = `<meta charset="gbk">`;', '# Notes\n\n\\usepackage[latin1]{inputenc}', '# Encoding: Big5'])(
  'takes no example for what a file says of itself: %s',
  (text) => {
    // The bytes are plain ASCII, so another name could only come from believing the example.
    expect(encodingOf(Buffer.from(text)).name).toBe('utf-8');
  },
);
