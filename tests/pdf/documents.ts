/*
 * Makes the PDFs that the tests read, so that their text and geometry are known exactly. Some are
 * HTML printed by the browser, and the scan is built from screenshots of such HTML. Others are
 * drawn with pdf-lib, where positions count in points from the bottom left corner. The functions
 * return the bytes of the file, and oddFont adds the measured place of a word. Tests elsewhere
 * rely on the numbers here, such as the line distance of 17 in book.
 */
import { readFileSync } from 'node:fs';
import { PDFDocument, PDFName, PDFString, StandardFonts } from '@cantoo/pdf-lib';
import type { Browser } from 'playwright-core';

const margin = { top: '22mm', bottom: '22mm', left: '20mm', right: '20mm' };

/**
 * The outline is made from the HTML headings, so a document has as many entries as it has h1 and
 * h2 elements. The tab is closed afterwards, but the browser belongs to the caller.
 */
async function print(browser: Browser, html: string): Promise<Uint8Array> {
  const page = await browser.newPage();
  await page.setContent(html);
  const bytes = await page.pdf({ format: 'A4', margin, outline: true, tagged: true, printBackground: true });
  await page.close();
  return bytes;
}

/**
 * The sentences are numbered from 1 and differ in that number alone, so a search for "Sentence 12
 * on" has one target in a paragraph.
 */
const paragraph = (topic: string, count: number): string =>
  Array.from(
    { length: count },
    (_, n) =>
      `Sentence ${n + 1} on ${topic} says that a reader who marks a line will want to find that very line ` +
      'again, however far the page has been scrolled or enlarged since then.',
  ).join(' ');

/** A paper in two columns, with a title over both and contents. */
export const paper = (browser: Browser): Promise<Uint8Array> =>
  print(
    browser,
    `<style>body { margin: 0; font: 10pt/1.35 serif; text-align: justify; hyphens: none }
      h1 { font-size: 18pt; text-align: center } h2 { font-size: 12pt } .two { columns: 2; column-gap: 8mm }</style>
    <h1>On Finding Lines Again</h1>
    <div class="two">${['memory', 'margins', 'light', 'ink', 'return']
      .map((topic, n) => `<h2>${n + 1} Of ${topic}</h2><p>${paragraph(topic, 9)}</p><p>${paragraph(topic, 4)}</p>`)
      .join('')}</div>`,
  );

const verses = [
  '清晨的雾还没有散，渡口已经有人等船。',
  '老人把书翻到昨天折角的那一页，轻声念了起来。',
  '「读过的句子要能找得回来，」他说，「不然就像没有读过。」',
  '船家听不懂，只笑着点头，把长长的缆绳收进舱里。',
];

/**
 * Each paragraph begins with two ideographic spaces, which makes the indent part of the text and
 * not of the layout.
 */
const chinese = `<style>body { margin: 0; font: 13pt/1.9 "Noto Serif CJK SC", serif; text-align: justify }
  h1 { font-size: 20pt; text-align: center }</style>
  <h1>渡口读书记</h1><p style="font-family: Liberation Serif">From a diary</p>${Array.from({ length: 9 }, () => `<p>　　${verses.join('')}</p>`).join('')}`;

/** A Chinese text as it is printed, with its text. */
export const essay = (browser: Browser): Promise<Uint8Array> => print(browser, chinese);

const arabic = `<style>body { margin: 0; font: 14pt/1.8 "DejaVu Sans" }</style><div dir="rtl">
  <p>على من يعاني من ألم في الصدر الاتصال بالرقم 112 خلال 15 دقيقة (ECG)، ثم الذهاب إلى قسم الطوارئ.</p></div>`;

/** A line of Arabic with numbers and English in it. */
export const leaflet = (browser: Browser): Promise<Uint8Array> => print(browser, arabic);

/** The same text as pictures of its pages, as a scanner gives them. */
export async function scan(browser: Browser, pages = 3): Promise<Uint8Array> {
  // The viewport is A4 at 96 pixels to the inch, and the scale of 2 gives pictures of 1588 by 2246
  // pixels.
  const page = await browser.newPage({ viewport: { width: 794, height: 1123 }, deviceScaleFactor: 2 });
  // The second style comes later and so adds to the first: paper colour, margins and a slight tilt
  // like that of a sheet laid down by hand.
  await page.setContent(`${chinese}<style>body { padding: 60px 70px; background: #f6f1e4; rotate: 0.3deg }</style>`);
  const document = await PDFDocument.create();
  for (let n = 1; n <= pages; n++) {
    await page.locator('h1').evaluate((title, number) => title.replaceChildren(`渡口读书记 ${number}`), n);
    // A screenshot takes in the viewport only, so every page shows the top of the same text and
    // differs just in the number in its heading.
    const image = await document.embedJpg(await page.screenshot({ type: 'jpeg', quality: 70 }));
    // The picture fills the page and nothing is written over it, so the PDF has no text to
    // extract.
    document.addPage([595, 842]).drawImage(image, { x: 0, y: 0, width: 595, height: 842 });
  }
  await page.close();
  return document.save();
}

/** A line in a font that no system has, and where its word "Mommy" begins and ends, as shares of the page's width. */
export async function oddFont(browser: Browser): Promise<{ bytes: Uint8Array; from: number; to: number }> {
  const font = readFileSync(
    new URL('../../node_modules/katex/dist/fonts/KaTeX_Typewriter-Regular.woff2', import.meta.url),
  );
  const page = await browser.newPage();
  await page.setContent(`<style>
      @font-face { font-family: odd; src: url(data:font/woff2;base64,${font.toString('base64')}) }
      body { margin: 0; font: 16px odd } p { position: absolute; left: 60px; white-space: pre }</style>
    <p>Illiterate villagers will lilt in willow mills, <b style="font-weight: 400">Mommy</b> swims till it is still</p>`);
  // The word may be measured only once the font has loaded, since a fallback font would give other
  // widths.
  await page.evaluate(() => document.fonts.ready);
  const word = (await page.locator('b').boundingBox())!;
  const bytes = await page.pdf({ width: '800px', height: '400px' });
  await page.close();
  // The line is placed absolutely and cannot wrap, so it keeps its place when printed on a page
  // 800 pixels wide. A word that begins at 400 pixels gives a share of 0.5.
  return { bytes, from: word.x / 800, to: (word.x + word.width) / 800 };
}

/** A column of Japanese, its middle in that of the page, in a font that the document only names. */
export async function column(text: string): Promise<Uint8Array> {
  const document = await PDFDocument.create();
  const { context } = document;
  const page = document.addPage([400, 400]);
  // The descriptor has no font file, so a viewer must find a replacement for the named font.
  const letters = context.obj({
    Type: 'Font',
    Subtype: 'CIDFontType2',
    BaseFont: 'MS-Mincho',
    CIDSystemInfo: { Registry: PDFString.of('Adobe'), Ordering: PDFString.of('Identity'), Supplement: 0 },
    DW: 1000,
    FontDescriptor: { Type: 'FontDescriptor', FontName: 'MS-Mincho', Flags: 4, Ascent: 859, Descent: -140 },
  });
  // Maps each two-byte code to the Unicode character of the same number, so the text can be read
  // back although no font is embedded.
  const unicode = context.stream(
    'begincmap 1 begincodespacerange <0000> <ffff> endcodespacerange 1 beginbfrange <0000> <ffff> <0000> endbfrange endcmap',
  );
  const font = context.obj({
    Type: 'Font',
    Subtype: 'Type0',
    BaseFont: 'MS-Mincho',
    Encoding: 'Identity-V',
    DescendantFonts: [letters],
    ToUnicode: context.register(unicode),
  });
  page.node.setFontDictionary(PDFName.of('F'), context.register(font));
  // Writes each letter as four hex digits, あ becoming 3042. Only the first UTF-16 unit is taken,
  // so the text must stay within the Basic Multilingual Plane.
  const codes = Array.from(text, (letter) => letter.charCodeAt(0).toString(16).padStart(4, '0')).join('');
  // The name F must match the one set in the font dictionary above. Identity-V writes downwards
  // and centres the letters on x = 200, the middle of the 400 wide page. From 380 down at 20
  // points a letter, 19 of them fit.
  page.node.set(PDFName.of('Contents'), context.register(context.stream(`BT /F 20 Tf 200 380 Td <${codes}> Tj ET`)));
  return document.save();
}

/** A manual whose pages have a title and a number above and a sentence that runs on over each page break. */
export async function manual(...chapters: string[]): Promise<Uint8Array> {
  const document = await PDFDocument.create();
  const [prose, code] = [StandardFonts.TimesRoman, StandardFonts.Courier].map((name) => document.embedFont(name));
  // Cuts the text into lines of at most 84 characters before the space, going back to the last
  // space so that no word is split.
  const filler = paragraph('tools', 9).match(/.{1,84}(?:\s|$)/g) ?? [];
  const fonts = { prose: await prose!, code: await code! };
  for (const [at, chapter] of chapters.entries()) {
    const page = document.addPage([595, 842]);
    const write = (text: string, y: number, font = fonts.prose, x = 62) =>
      page.drawText(text, { x, y, size: 11, font });
    write('The Ferryman’s Manual', 800);
    write(String(at + 1), 800, fonts.prose, 520);
    // Finishes the sentence that the last line of the page before leaves open: "ties up his boat"
    // runs on into the chapter's words. The title and number stand between the two halves.
    write(`${chapter}, where the water is calm.`, 740);
    write('while read boat; do', 700, fonts.code, 90);
    // A Courier letter is 0.6 of the font size wide, 6.6 at size 11, so the line is indented by
    // exactly two letters.
    write('echo "$boat"', 686, fonts.code, 90 + 2 * 6.6);
    write(`done < ${at}`, 672, fonts.code, 90);
    for (const [line, text] of filler.entries()) write(text, 640 - 17 * line);
    write('He who crosses after dark ties up his boat', 70);
  }
  return document.save();
}

/** A book of many pages whose first line tells the page. */
export async function book(pages: number, password?: string): Promise<Uint8Array> {
  const document = await PDFDocument.create();
  const font = await document.embedFont(StandardFonts.TimesRoman);
  const lines = paragraph('books', 30).match(/.{1,84}(?:\s|$)/g) ?? [];
  for (let n = 1; n <= pages; n++) {
    // Starts at a different line on each page, n % 5 lines in, so neighbouring pages do not look
    // the same. The title, an empty line and 38 lines of text make 40 rows.
    const text = [`Page ${n} of the long book`, '', ...lines.slice(n % 5, (n % 5) + 38)].join('\n');
    // The first baseline is 842 - 770 = 72 below the top edge and the others follow every 17. The
    // 40th is at 770 - 39 * 17 = 107, still on the page.
    document.addPage([595, 842]).drawText(text, { x: 62, y: 770, size: 11, lineHeight: 17, font });
  }
  if (password) document.encrypt({ userPassword: password, ownerPassword: password });
  return document.save();
}
