/*
 * Runs the tools for editing, reading and searching on real files, and compares their replies or
 * the bytes left on disk. `folderWith` turns a map of names and contents into a folder, whose path
 * then serves as the workspace root. Tests that depend on ripgrep or git ask `needPeer` for it
 * first. Several expected values follow from limits in the tools, such as 60,000 characters a
 * reading or 300 files a listing, and change with them.
 */
import { execFileSync } from 'node:child_process';
import fs from 'node:fs';
import { join } from 'node:path';
import { setLang } from '@lumivane/core/i18n';
import { setFolder } from '@lumivane/runtime';
import iconv from 'iconv-lite';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { folderWith } from '../../../tests/harness/folder.ts';
import { needPeer } from '../../../tests/harness/peers.ts';
import { globTool, grepTool, readFileTool, unifiedDiff, wsEdit, wsList, wsWrite } from './index.ts';

// The expectations quote messages in English, which the tools word in the language set here.
setLang('en');
setFolder('userData', folderWith());

/**
 * Numbers start at 1, and the last line has no line end.
 */
const lines = (count: number, line: (n: number) => string) =>
  Array.from({ length: count }, (_, index) => line(index + 1)).join('\n');
const read = async (...args: Parameters<typeof readFileTool>) => (await readFileTool(...args)).text;

describe('editing', () => {
  it.each([
    ['gb18030', '', '\r\n'],
    ['utf-8', '\ufeff', '\r\n'],
    ['utf-16le', '\ufeff', '\n'],
    ['utf-16be', '\ufeff', '\r\n'],
  ])('keeps %s with its mark and line ends', async (encoding, mark, end) => {
    // Input and expectation pass through the same encoder, so the comparison covers the mark and
    // each line end byte for byte.
    const bytes = (text: string) => iconv.encode(mark + text.replaceAll('\n', end), encoding);
    // 𠮷 takes four bytes in GB 18030 and a surrogate pair in UTF-16, so code that counts on two
    // bytes a character would break it.
    const root = folderWith({ a: bytes('第一行\n旧的\n第三行𠮷\n') });
    expect(await read('a', root, { limit: 2 })).toContain('     1\t第一行\n     2\t旧的\n');
    // The old text has a plain '\n' even where the file has '\r\n', so the tool must match across
    // both. `$&` and `$1` have to arrive literally, though `String.replace` would expand them in a
    // replacement string.
    await wsEdit('a', { oldText: '第一行\n旧的', newText: '第一行\n新的 $& $1\n加一行' }, root);
    expect(fs.readFileSync(join(root, 'a'))).toEqual(bytes('第一行\n新的 $& $1\n加一行\n第三行𠮷\n'));
  });

  it('keeps the mode, symbolic links and hard links, and leaves nothing behind', async () => {
    const root = folderWith({ script: 'one', twin: 'one' });
    const at = (name: string) => join(root, name);
    fs.chmodSync(at('script'), 0o751);
    fs.symlinkSync('script', at('link'));
    fs.linkSync(at('twin'), at('hard'));
    // The edits go through the links, while the checks read the files behind them. Replacing
    // 'hard' by a new file would part it from 'twin', which would then still hold 'one'.
    for (const name of ['link', 'hard']) await wsEdit(name, { oldText: 'one', newText: '2' }, root);
    expect(['script', 'twin'].map((name) => fs.readFileSync(at(name), 'utf8'))).toEqual(['2', '2']);
    expect([fs.statSync(at('script')).mode & 0o777, fs.readlinkSync(at('link'))]).toEqual([0o751, 'script']);
    // Two files and two links; a temporary file left behind would be a fifth entry.
    expect(fs.readdirSync(root)).toHaveLength(4);
  });

  // An empty old text must count as not found instead of matching everywhere. In the last row the
  // byte F9 before a space is not valid UTF-8, and the edit is refused because the encoding stays
  // uncertain.
  it.each([
    ['a\na', 'a', 'appears 2 times'],
    ['a', 'b', 'was not found'],
    ['a', '', 'was not found'],
    ['pi\xf9 a', ' a', 'isn’t certain'],
  ])('leaves %j alone when asked to replace %j', async (content, oldText, reason) => {
    // latin1 maps each byte to one character and back, so the file can be compared without loss
    // whatever its encoding.
    const root = folderWith({ a: Buffer.from(content, 'latin1') });
    await expect(wsEdit('a', { oldText, newText: 'x' }, root)).rejects.toThrow(reason);
    expect(fs.readFileSync(join(root, 'a'), 'latin1')).toBe(content);
  });

  it('replaces everywhere in a long file of mixed line ends', async () => {
    // Every third line ends in '\r\n' and the others in '\n', so rewriting the line ends in one
    // style would fail the comparison.
    const text = (word: string) => lines(5000, (n) => `${word} ${n}${n % 3 ? '' : '\r'}`);
    const root = folderWith({ a: text('old') });
    const { reply } = await wsEdit('a', { oldText: 'old', newText: 'new', replaceAll: true }, root);
    expect([reply, fs.readFileSync(join(root, 'a'), 'utf8')]).toEqual(['Edited a (5000 replacements)', text('new')]);
  });

  it('replaces nothing that another program saves in the same moment', async () => {
    const root = folderWith({ a: 'one' });
    let looks = 0;
    // The first look passes, but queues another program's write right behind itself. Only a second
    // look before the file is replaced can notice that, and its error must leave 'theirs' in place
    // and no temporary file.
    const check = async () => {
      if (looks++ > 0) throw new Error('changed');
      queueMicrotask(() => fs.writeFileSync(join(root, 'a'), 'theirs'));
    };
    await expect(wsWrite('a', 'mine', root, check)).rejects.toThrow('changed');
    expect([fs.readFileSync(join(root, 'a'), 'utf8'), fs.readdirSync(root)]).toEqual(['theirs', ['a']]);
  });

  it('loses none of several edits made at once', async () => {
    const root = folderWith({ a: 'a b c' });
    // Each edit reads the whole file and writes it back. Unless each waits its turn and reads
    // afresh, the last one to finish would undo the others.
    await Promise.all(['a', 'b', 'c'].map((oldText) => wsEdit('a', { oldText, newText: oldText.toUpperCase() }, root)));
    expect(fs.readFileSync(join(root, 'a'), 'utf8')).toBe('A B C');
  });

  // The short rows cover an empty side and a last line that differs only in its line end. In the
  // long one, six unchanged lines part 2 from 9, so their contexts of three meet under one header,
  // while 20 and 30 get their own. The first two changes add a line each, so the header for the
  // removed 20 reads `-17,7 +19,6`.
  it.for<[string, string]>([
    ['', 'new\n'],
    ['a\nb', 'a\nb\n'],
    ['gone\n', ''],
    [lines(40, String), lines(40, (n) => ([2, 9, 30].includes(n) ? `x\n${n}y` : `${n}`)).replace('20\n', '')],
  ])('describes change %# so that git can apply it', ([before, after], test) => {
    const cwd = folderWith({ a: before });
    execFileSync(needPeer(test, 'git'), ['apply'], { cwd, input: unifiedDiff('a', { before, after }) });
    expect(fs.readFileSync(join(cwd, 'a'), 'utf8')).toBe(after);
  });
});

describe('reading', () => {
  // A limit of 0 is raised to 1. Where the range reaches the last line, no notice follows; offset
  // 11 of 10 lines gives an empty text, not an error.
  it.each([
    [{ offset: 9, limit: 5 }, '     9\tl9\n    10\tl10'],
    [{ limit: 0 }, '     1\tl1\n…(10 lines in total; use offset=2 to continue reading)'],
    [{ offset: 11 }, ''],
  ])('gives the range %j', async (range, text) => {
    expect(await read('a', folderWith({ a: lines(10, (n) => `l${n}`) }), range)).toBe(text);
  });

  it('shows every line once to a model that follows the offsets', async () => {
    const content = lines(3000, (n) => `${n}`.padEnd(n === 7 ? 2500 : 400, '字'));
    const root = folderWith({ a: content });
    const seen: string[] = [];
    for (let offset = 1; offset; ) {
      const text = await read('a', root, { offset });
      // The room above 60,000 is for the notices, which are added after the limit is applied.
      expect(text.length).toBeLessThan(60_200);
      seen.push(...(text.match(/(?<=^ *\d+\t).*/gm) ?? []));
      // The last page names no offset, which gives NaN and ends the loop.
      offset = Number(/offset=(\d+)/.exec(text)?.[1]);
    }
    expect(seen.join('\n') === content.replace(/^(7字{1999})字+/m, '$1…')).toBe(true);
  });

  it('counts a line of megabytes as one', async () => {
    // Each long line spans three chunks of 1 MiB, and its later pieces must not be numbered as
    // lines of their own.
    const text = await read('a', folderWith({ a: `${'x'.repeat(3e6)}\nb\n${'y'.repeat(3e6)}` }));
    expect(text.replace(/(.)\1{1999}/g, '$1')).toBe('     1\tx…\n     2\tb\n     3\ty…');
  });

  it('answers at once for a log of gigabytes, and can be stopped in it', async () => {
    const root = folderWith({ log: lines(100, String) });
    fs.truncateSync(join(root, 'log'), 50e9);
    expect(await read('log', root, { limit: 2 })).toContain('2\n…(50000 MB in total; use offset=3');
    expect(await read('log', root)).toMatch(/ 100\t100\0+…\n…\(50000 MB/);
    await expect(read('log', root, { offset: 500, signal: AbortSignal.timeout(50) })).rejects.toThrow('abort');
    await expect(wsEdit('log', { oldText: '1', newText: '2' }, root)).rejects.toThrow('too large');
  });
});

it('waits on no named pipe', async (test) => {
  needPeer(test, 'rg');
  const root = folderWith({ a: 'word' });
  execFileSync('mkfifo', [join(root, 'pipe')]);
  // Opening a pipe to read or write normally waits for the other end, so a tool that didn't refuse
  // it would hang here.
  for (const use of [
    () => read('pipe', root),
    () => wsWrite('pipe', 'x', root),
    () => wsEdit('pipe', { oldText: 'a', newText: 'b' }, root),
    () => grepTool('word', root, { path: 'pipe' }),
  ]) {
    await expect(use()).rejects.toThrow('Not a regular file');
  }
  expect([await grepTool('word', root), await globTool('*', root)]).toEqual(['./a:1:word', 'a']);
});

describe('searching', () => {
  it('lists a folder in spite of a broken link', async () => {
    const root = folderWith({ a: 'abc', 'b/c': '', '.git/d': '', '.env': '' });
    fs.symlinkSync('nowhere', join(root, 'link'));
    // The broken link has no size to show but is still listed; `.git` is left out, though other
    // hidden names are not.
    expect(await wsList('.', root)).toBe('.:\n.env  (0 B)\na  (3 B)\nb/\nlink');
  });

  it('finds files newest first, but no generated ones and none outside', async () => {
    const names = Array.from({ length: 350 }, (_, n) => `src/${n}.ts`);
    const others = ['src/node_modules/x.ts', 'dist/y.ts', '.ci/z.ts'];
    const root = folderWith(Object.fromEntries([...names, ...others].map((name) => [name, ''])));
    // File n is dated n seconds after the epoch, so the 300 listed run from 349 down to 50.
    for (const [n, name] of names.entries()) fs.utimesSync(join(root, name), n, n);
    expect((await globTool('**/*.{ts,js}', root)).split('\n')).toEqual([
      ...names.toReversed().slice(0, 300),
      '…(350 in total; only the first 300 are listed)',
    ]);
    // Generated and hidden folders are searched once the call names them, as a folder or in the
    // pattern.
    expect(await globTool('*.ts', root, 'dist')).toBe('dist/y.ts');
    expect(await globTool(join(root, 'src/7.*'), root)).toBe('src/7.ts');
    expect(await globTool('**/.ci/*', root)).toBe('.ci/z.ts');
    const inner = join(root, 'src');
    await expect(globTool('../dist/*', inner)).rejects.toThrow('outside');
    await expect(globTool('*.ts', root, 'scr')).rejects.toThrow('ENOENT');
    // Braces keep the way out from being refused like the plain pattern above, but files outside
    // the folder still aren't listed.
    expect(await globTool(`{../dist,${root}/dist}/*`, inner)).toBe('No matching files');
  });

  it('searches folders and single files', async (test) => {
    needPeer(test, 'rg');
    // The leading dashes in the name and the word would pass for options if they reached ripgrep
    // unguarded.
    const root = folderWith({ 'src/-a.py': 'x\n--Needle', 'b.md': 'needle' });
    expect(await grepTool('--needle', root, { path: 'src', ignoreCase: true })).toBe('./src/-a.py:2:--Needle');
    expect(await grepTool('x', root, { path: 'src/-a.py' })).toBe('./src/-a.py:1:x');
    expect(await grepTool('eedle', root, { glob: '*.md', filesOnly: true })).toBe('./b.md');
    // `$` has to match before '\r\n' too, and the '\r' must not show in the result.
    expect(await grepTool('^one$', folderWith({ a: 'one\r\ntwo' }))).toBe('./a:1:one');
    expect(await grepTool('nothing', root)).toBe('No matches');
    expect(await grepTool('(', root)).toMatch(/^Search error: .*regex/s);
  });

  it('goes by no settings that the user has made for ripgrep', async (test) => {
    needPeer(test, 'rg');
    // Obeyed, these settings would hide the Markdown file and move its name to a line of its own.
    const root = folderWith({ 'a.md': 'word', ripgreprc: '--glob=!*.md\n--heading\n' });
    vi.stubEnv('RIPGREP_CONFIG_PATH', join(root, 'ripgreprc'));
    onTestFinished(() => void vi.unstubAllEnvs());
    expect(await grepTool('word', root)).toBe('./a.md:1:word');
  });

  it('finds Chinese words in files of either encoding, and shows their lines as text', async (test) => {
    needPeer(test, 'rg');
    const root = folderWith({ 'new.txt': '价格 price\n' });
    fs.writeFileSync(
      join(root, 'old.txt'),
      Buffer.from('bcdbb8f1207072696365 0a7072696365 0a'.replaceAll(' ', ''), 'hex'),
    );
    const [line, both] = ['1:价格 price', ['./new.txt:1:价格 price', './old.txt:1:价格 price', './old.txt:2:price']];
    for (const word of ['价格', 'price', '价格|price']) {
      // Ripgrep searches files in parallel, so their order can differ between runs.
      const all = (await grepTool(word, root)).split('\n').sort();
      // The second line of old.txt holds only 'price', so '价格' alone finds one line in each file.
      expect([word, all]).toEqual([word, word === '价格' ? both.slice(0, 2) : both]);
    }
    expect(await grepTool('价格', root, { path: 'old.txt' })).toBe(`./old.txt:${line}`);
    fs.writeFileSync(join(root, 'de.c'), iconv.encode('int a;\n/* Größe der Straße für Müller */\n', 'latin1'));
    fs.writeFileSync(join(root, 'ru.txt'), iconv.encode('Цены указаны без налога\n', 'koi8-r'));
    const german = './de.c:2:/* Größe der Straße für Müller */';
    // A word with an umlaut and a plain ASCII one must both find the line and show it decoded
    // alike.
    expect(await grepTool('für', root)).toBe(german);
    expect(await grepTool('der', root)).toBe(german);
    expect(await grepTool('цены', root, { ignoreCase: true })).toBe('./ru.txt:1:Цены указаны без налога');
    expect(await grepTool('价格', root, { path: 'old.txt', filesOnly: true })).toBe('./old.txt');
  });

  it('says when it has not seen everything', async (test) => {
    needPeer(test, 'rg');
    const hits = lines(50, () => 'x'.repeat(290));
    const root = folderWith(Object.fromEntries(Array.from({ length: 800 }, (_, n) => [`f${n}`, hits])));
    // `f?` matches f0 to f9, ten files of 50 lines each, which gives the 500.
    expect(await grepTool('x', root, { glob: 'f?' })).toMatch(/\(500 lines in total; only the first 400 are listed\)$/);
    // All 800 files hold 40,000 matching lines, over 11 MB, so the search stops early and can't
    // give a total.
    expect(await grepTool('x', root)).toMatch(/cut short[^\n]*$/);
  });
});
