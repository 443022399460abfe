/*
 * Exports sources and maps through the menus of the running application and inspects the results
 * with command line tools for PDFs. Each test builds a book of files, opens it in dark mode and
 * lets the save dialog answer with one fixed path, so later exports replace earlier ones and must
 * be read in between. Text, fonts, pictures and page sizes come from the PDF itself, and colours
 * from a rendered first page.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { utils, write } from '@e965/xlsx';
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';
import type { Page } from 'playwright-core';
import { expect, it, type TestContext } from 'vitest';
import { bookWith, openBook } from '../harness/book.ts';
import { type Files, needPeer } from '../harness/index.ts';
import { renewedApplication } from '../harness/vitest/shared.ts';
import { fixture } from '../office/steps.ts';
import { changedDeck } from '../slides/decks.ts';

const red =
  '<svg xmlns="http://www.w3.org/2000/svg" width="300" height="200"><path d="M0 0h300v200H0z" fill="red"/></svg>';

const renewed = renewedApplication();

/** A dark window on a set, whose save dialog answers with one file. */
async function start(test: TestContext, files: Files, source: string) {
  needPeer(test, 'pdftoppm');
  // Nine equal answers are enough for a test that exports several times.
  const application = await renewed(({ path }) => ({ files, answers: Array(9).fill(path('home/out.pdf')) }));
  await application.page.evaluate(() => localStorage.setItem('kq:appearance', '"dark"'));
  await openBook(application.page, source);
  // The dark look has to be in effect before exporting, or the checks for light pages would prove
  // nothing.
  await application.page.locator('html[data-mode="dark"]').waitFor();
  return { ...application, file: application.sandbox.path('home/out.pdf') };
}

async function exportSource(page: Page, name: string, action = '导出 PDF…'): Promise<void> {
  await page.locator(`[data-source="sources/${name}"]`).click({ button: 'right' });
  await page.getByRole('menuitem', { name: action }).click();
}

/**
 * The click waits up to 90 seconds for the button that reports the export, so it also serves as
 * the wait for the file.
 */
const saved = (page: Page) => page.getByRole('button', { name: '已导出：out.pdf' }).click({ timeout: 90_000 });

const pagesOf = (file: string): string[] =>
  execFileSync('pdftotext', [file, '-'], { encoding: 'utf8' }).split('\f').slice(0, -1);

/** The shares of the first page that are light and that are red. */
function coloursOf(file: string) {
  // Without an output name the picture comes on standard output. At 2000 pixels on the longer side
  // it can take up to 12 MB, well over Node's default buffer of 1 MiB.
  const picture = execFileSync('pdftoppm', ['-l', '1', '-scale-to', '2000', file], { maxBuffer: 2 ** 26 });
  // The binary PPM header ends with the highest colour value, 255, on a line of its own. The
  // pixels start 5 bytes after the newline before it.
  const pixels = picture.subarray(picture.indexOf('\n255\n') + 5);
  const shares = { light: 0, red: 0 };
  for (let at = 0; at < pixels.length; at += 3) {
    // Three bytes make a pixel, so each one adds 3 / length to its share. White (255, 255, 255)
    // counts as light, pure red (255, 0, 0) as red, and black as neither. Blue is not looked at.
    if (pixels[at]! > 200) shares[pixels[at + 1]! > 200 ? 'light' : 'red'] += 3 / pixels.length;
  }
  return shares;
}

it('exports a document on light pages with its formulas, pictures and all of its text', async (test) => {
  // Each part can lose something on paper: a code line of over 300 characters ends in "farright",
  // a table has a very long address beside "Rayleigh", and the last note is folded, though its
  // text must be printed.
  const essay = [
    '# 天空的颜色',
    '强度 $I \\propto \\frac{1}{\\lambda^4}$，见下图。\n\n![图](../assets/red.svg)',
    '```mermaid\ngraph LR\n阳光 --> Scattering\n```',
    `\`\`\`python\nprint(${'1 + '.repeat(80)}farright)\n\`\`\``,
    `| Source | Author |\n|--|--|\n| https://example.org/${'a'.repeat(150)} | Rayleigh |`,
    ...Array.from({ length: 60 }, (_, n) => `第 ${n} 段：蓝光散射得最多。`),
    '> [!note]- 折起的旁注\n> The very end.',
  ];
  const files = bookWith({ 'sources/a.md': '# A', 'sources/sky.md': essay.join('\n\n'), 'assets/red.svg': red });
  const { page, file } = await start(test, files, 'a.md');
  await exportSource(page, 'sky.md');
  await saved(page);
  const text = pagesOf(file).join();
  for (const words of ['天空的颜色', 'λ', 'Scattering', 'farright', 'Rayleigh', 'The very end.'])
    expect(text).toContain(words);
  // Either match would mean that a formula or diagram was printed as source text.
  expect(text).not.toMatch(/frac|graph LR/);
  // A formula without its own fonts would be set in the system's serif.
  expect(execFileSync('pdffonts', [file], { encoding: 'utf8' })).not.toMatch(/Serif|Times/);
  expect(coloursOf(file).light).toBeGreaterThan(0.8);
  // Only the first page is measured, so the picture has to be on it.
  expect(coloursOf(file).red).toBeGreaterThan(0.05);
}, 120_000);

it('exports the backgrounds and recurring pictures of a deck, and TeX that no engine takes', async (test) => {
  // "$&" puts the matched text back, so the new relationship lands just before the closing tag.
  // Both slides then reach the same image as "sun".
  const related = (xml: string) =>
    xml.replace('</Relationships>', '<Relationship Id="sun" Type="image" Target="../media/image1.png"/>$&');
  const blip = '<a:blip r:embed="sun"/>';
  const place = '<p:spPr><a:xfrm><a:off x="0" y="0"/><a:ext cx="999999" cy="999999"/></a:xfrm></p:spPr>';
  const deck = changedDeck({
    'ppt/slides/_rels/slide1.xml.rels': related,
    'ppt/slides/_rels/slide2.xml.rels': related,
    'ppt/slides/slide1.xml': (xml) =>
      xml.replace('<p:cSld>', `$&<p:bg><p:bgPr><a:blipFill>${blip}</a:blipFill></p:bgPr></p:bg>`),
    'ppt/slides/slide2.xml': (xml) =>
      xml.replace('</p:spTree>', `<p:pic><p:blipFill>${blip}</p:blipFill>${place}</p:pic>$&`),
  });
  const files = bookWith({ 'sources/talk.pptx': deck, 'sources/old.ltx': '\\section{Water}' });
  const { page, file } = await start(test, files, 'old.ltx');
  await exportSource(page, 'talk.pptx');
  await saved(page);
  const pictures = execFileSync('pdfimages', ['-list', file], { encoding: 'utf8' });
  // The pattern picks the page number from rows whose image is 240 pixels wide. Pages 1 and 2 have
  // it from the changes above, and page 5 from the deck itself.
  expect(pictures.match(/\d+(?= +\d+ image +240 )/g)).toEqual(['1', '2', '5']);
  await exportSource(page, 'old.ltx');
  await saved(page);
  expect(pagesOf(file).join()).toContain('Water');
}, 180_000);

it('marks what office programs hide, and leaves it out of the export', async (test) => {
  const deck = changedDeck({ 'ppt/slides/slide5.xml': (xml) => xml.replace('<p:sld ', '$&show="0" ') });
  const word = unzipSync(readFileSync(new URL('../office/files/ferry.docx', import.meta.url)));
  const run = (look: string, text: string) => `<w:r><w:rPr>${look}</w:rPr><w:t>${text}</w:t></w:r>`;
  // The vanish property hides "Salaries", but with the value 0 it is switched off, so "Timetable"
  // stays visible.
  const runs = run('<w:b/><w:vanish/>', 'Salaries') + run('<w:vanish w:val="0"/>', 'Timetable');
  word['word/document.xml'] = strToU8(strFromU8(word['word/document.xml']!).replace('</w:p>', `${runs}$&`));
  const sheet = utils.aoa_to_sheet(['Item', 'Chair', 'Table'].map((name) => [name, `${name} price`, `${name} colour`]));
  // Row 2 (Chair) and column B (the prices) are hidden. The merged C2:C3 starts in the hidden row
  // and reaches into a visible one.
  sheet['!rows'] = [{}, { hidden: true }];
  sheet['!cols'] = [{}, { hidden: true }];
  sheet['!merges'] = [utils.decode_range('C2:C3')];
  const sources = {
    'sources/talk.pptx': deck,
    'sources/plan.docx': zipSync(word),
    'sources/stock.xlsx': new Uint8Array(write(utils.book_new(sheet), { type: 'array' })),
    'sources/old.ppt': fixture('talk.ppt'),
  };
  const files = bookWith(sources);
  const { page, file } = await start(test, files, 'plan.docx');
  // On screen the hidden text is still there, marked by its title.
  expect(await page.getByTitle('隐藏的文字').textContent()).toBe('Salaries');
  const exported = async (name: string, action?: string) => {
    await exportSource(page, name, action);
    await saved(page);
    return pagesOf(file).join();
  };
  const text = await exported('plan.docx');
  expect([text.includes('Timetable'), text.includes('Salaries')]).toEqual([true, false]);

  const cells = (await exported('stock.xlsx')).match(/\w+( \w+)?/g)?.sort();
  // "Chair colour" survives although its row is hidden, because it is the text of the merged cell
  // that row 3 still shows. "Table colour" lies covered by that merge. Sorting makes the order of
  // extraction irrelevant.
  expect(cells).toEqual(['Chair colour', 'Item', 'Item colour', 'Sheet1', 'Table']);

  const [note, hidden] = ['先问大家坐过渡船没有', 'The river at dusk'];
  expect(await exported('old.ppt')).not.toContain(note);
  const plain = await exported('talk.pptx');
  const withNotes = await exported('talk.pptx', '导出带备注的 PDF…');
  // The version with notes has replaced the plain one, so the deck is exported again before its
  // pages are measured.
  await exportSource(page, 'talk.pptx');
  await saved(page);
  // Five slides are left of the six, each on a page of its own shape.
  const paper = execFileSync('pdfinfo', [file], { encoding: 'utf8' });
  expect(paper).toMatch(/Pages: +5\n/);
  // At 864 points wide, a height of 486 is 16:9 and one of 648 is 4:3.
  expect(paper).toMatch(/Page size: +864 x (?:486|648) pts/);
  // Each row tells whether a visible text, the speaker's note and the hidden slide's text were
  // found. Only the note may differ between the two exports.
  const found = [plain, withNotes].map((all) => ['Current', note, hidden].map((words) => all.includes(words)));
  expect(found).toEqual([
    [true, false, false],
    [true, true, false],
  ]);
}, 300_000);

it('exports the whole of a large map on one page, with long lines of code and where quotations come from', async (test) => {
  const cards = Array.from({ length: 500 }, (_, n) => ({
    title: `Card${n}x`,
    note: n % 7 ? '蓝光散射得最多。'.repeat(n % 9) : `$e^{i\\pi}$`,
    fields: n % 10 === 9 ? 'image: assets/red.svg' : 'color: blue',
  }));
  const pictures = { 'assets/red.svg': red, 'assets/my red.svg': red };
  cards[0]!.note = `\`\`\`\nnearend ${'--option '.repeat(20)}farend\n\`\`\``;
  // The formula ends in an omega after 60 terms, so finding that letter later shows that its end
  // was not lost.
  cards[2]!.note = `$$${'a_1 + '.repeat(60)}\\omega$$`;
  cards[1]!.fields = 'source: sources/book.pdf\nanchor: { type: pdf, page: 28, rects: [] }';
  cards[3]!.note = '![](../assets/red.svg)';
  // The path contains a space, which Markdown allows only within angle brackets.
  cards[6]!.note = '```mermaid\ngraph LR\nSun --> Prism\n```\n\n![A map](<../assets/my red.svg>)';
  cards[4] = {
    title: 'سماء',
    note: '',
    fields: 'source: sources/كتاب.pdf\nanchor: { type: pdf, page: 31, rects: [] }',
  };
  const { page, file } = await start(test, bookWith({ ...pictures, 'sources/a.md': '# A' }, cards), 'a.md');
  await page.getByTitle('导出节点').click();
  await page.getByRole('menuitem', { name: 'PDF 图片' }).click();
  await saved(page);
  const pages = pagesOf(file);
  expect(pages).toHaveLength(1);
  // One of the 500 cards has been given an Arabic title, which leaves 499 that match.
  expect(new Set(pages[0]!.match(/Card\d+x/g)).size).toBe(499);
  expect(coloursOf(file).light).toBeGreaterThan(0.7);
  expect(coloursOf(file).red).toBeGreaterThan(0.01);
  expect(pages[0]).toContain('book.pdf，第 28 页');
  const leftOf = (word: string) => {
    const places = execFileSync('pdftotext', ['-bbox', file, '-'], { encoding: 'utf8' });
    // A word that is not found gives NaN, and every comparison with it fails.
    return Number(new RegExp(`xMin="([\\d.]+)"[^>]*>${word}<`).exec(places)?.[1]);
  };
  // Twenty options stand between the two words. They can be this close from left to right only if
  // the line was wrapped.
  expect(leftOf('farend') - leftOf('nearend')).toBeLessThan(300);

  await page.getByTitle('导出节点').click();
  await page.getByRole('menuitem', { name: 'PDF 文档' }).click();
  await saved(page);
  const outline = pagesOf(file).join();
  expect(['farend', 'ω', 'Prism', 'Card499x'].filter((words) => !outline.includes(words))).toEqual([]);
  expect(outline).not.toMatch(/graph LR|A map/);
  // It gives the letters as they stand, from the left.
  expect(leftOf('31')).toBeGreaterThan(leftOf(`[^<]*${[...'كتاب'].reverse().join('')}[^<]*`));

  await page.getByTitle('导出节点').click();
  await page.getByRole('menuitem', { name: 'Markdown' }).click();
  await saved(page);
  // The dialog still answers with out.pdf, so the Markdown is read from that name.
  const markdown = readFileSync(file, 'utf8');
  // The note keeps its own link, and the same picture follows as embedded data.
  expect(markdown).toMatch(/\(\.\.\/assets\/red\.svg\)\s+!\[\]\(data:image\/svg/);
  expect(markdown).toMatch(/\(<\.\.\/assets\/my red\.svg>\)\s+!\[\]\(data:image\/svg/);
}, 120_000);

it.runIf(process.platform === 'linux')(
  'can be cancelled, and says when the disk refuses the file',
  async (test) => {
    const pdf = `%PDF-1.4\n${'%'.repeat(50_000)}`;
    const long = 'A line of a very long log.\n'.repeat(60_000);
    const files = bookWith({ 'sources/a.md': '# A', 'sources/long.txt': long, 'sources/b.pdf': pdf });
    const { page, file, sandbox, process: main, kill } = await start(test, files, 'a.md');
    // The limit set below stays with the process for good, so the application is ended with the
    // test.
    test.onTestFinished(kill);
    // A folder with this prefix in the sandbox's temporary directory shows that an export is under
    // way.
    const printing = () => readdirSync(sandbox.env.TMPDIR!).some((name) => name.startsWith('lumivane-export-'));
    await exportSource(page, 'long.txt');
    // Cancelling makes sense only once the work has begun. The 60,000 lines keep it going long
    // enough to be caught.
    await expect.poll(printing, { timeout: 60_000 }).toBe(true);
    await page.getByRole('status').filter({ hasText: '正在生成 PDF…' }).getByRole('button', { name: '取消' }).click();
    await expect.poll(printing, { timeout: 5000 }).toBe(false);
    // Cancelling must leave neither a file nor a message behind.
    expect([existsSync(file), await page.locator('.toast, .export').count()]).toEqual([false, 0]);

    await exportSource(page, 'b.pdf');
    await saved(page);
    // The trailing colon changes only the soft limit. No file may now grow past 1000 bytes, while
    // the PDF has 50,009.
    execFileSync('prlimit', [`--pid=${main.pid}`, '--fsize=1000:']);
    await exportSource(page, 'b.pdf');
    await page.getByText('导出失败：这个磁盘放不下这么大的文件').waitFor();
    // The failed export must leave the earlier file complete, not cut short or emptied.
    expect(readFileSync(file, 'utf8')).toBe(pdf);
  },
  120_000,
);
