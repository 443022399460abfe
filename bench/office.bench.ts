import { cpSync, rmSync } from 'node:fs';
import { utils, write } from '@e965/xlsx';
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';
import { closeAll } from '../tests/harness/index.ts';
import { fixture, openSource, startWith } from '../tests/office/steps.ts';
import { inWindowAlone, middlePair, watchAgain } from './measuring.ts';

/** The bare converters must come from the pages' own origin. */
const bare = new URL('../dist/pages/bare-office/', import.meta.url);
/** Milliseconds in which frames are watched after the first screen, while the rest of the document is added. */
const AFTERWARDS = 6000;

/** The four pages of the tests' Word file, 75 times over. */
function longWordFile(): Uint8Array {
  const files = unzipSync(fixture('ferry.docx'));
  const xml = strFromU8(files['word/document.xml']!).replace(/(?<=<w:body>).*(?=<w:sectPr)/s, (body) =>
    body.repeat(75),
  );
  return zipSync({ ...files, 'word/document.xml': strToU8(xml) });
}

function longSheet(): Uint8Array {
  const row = (n: number) => [
    n,
    `Passenger ${n}`,
    `渡口${n % 50}`,
    n * 3.5,
    (n % 100) / 100,
    `X${n % 977}`,
    `Trip ${n}`,
    n % 7,
  ];
  const sheet = utils.aoa_to_sheet(
    Array.from({ length: 50_000 }, (_, n) => row(n)),
    { dense: true },
  );
  return new Uint8Array(write(utils.book_new(sheet), { type: 'array', compression: true, bookSST: true }));
}

/** Runs in the window: from the click on a source to its first screen, and the longest that the window stood still. */
async function openReader(name: string, afterwards: number) {
  const rows = document.querySelectorAll<HTMLElement>('.sidebar *');
  const row = [...rows].findLast(({ textContent }) => textContent.includes(name))!;
  const start = performance.now();
  let [last, longest, time] = [start, 0, 0];
  row.click();
  while (!time || last < start + time + afterwards) {
    const shows = document.querySelector('.doc-section td') !== null;
    await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
    longest = Math.max(longest, performance.now() - last);
    last = performance.now();
    if (shows) time ||= last - start;
  }
  return { time, longest };
}

/** From reading the file to its HTML, which is neither cleaned nor shown. */
const runConverter = (file: string, convert: string) => `(async () => {
  const start = performance.now();
  const reading = kq.fs.readBinary('Books/sources/${file}');
  ${convert};
  return performance.now() - start;
})()`;

const cases = [
  {
    name: 'Word file of 300 pages',
    file: 'report.docx',
    convert: `await import('/bare-office/mammoth.browser.min.js'); await mammoth.convertToHtml({ arrayBuffer: await reading })`,
  },
  {
    name: 'sheet of 50,000 rows',
    file: 'trips.xlsx',
    convert: `const { read, utils } = await import('/bare-office/xlsx.mjs');
      utils.sheet_to_html(Object.values(read(await reading, { dense: true, cellDates: true }).Sheets)[0])`,
  },
];

export default async function* measure() {
  try {
    const application = await startWith({
      'about.txt': 'Something else.',
      'report.docx': longWordFile(),
      'trips.xlsx': longSheet(),
    });
    for (const path of ['mammoth/mammoth.browser.min.js', '@e965/xlsx/xlsx.mjs'])
      cpSync(new URL(`../node_modules/${path}`, import.meta.url), new URL(path.split('/').at(-1)!, bare));
    let { page } = application;
    /** In a window that has been loaded anew. */
    const measured = async <Result>(script: string) => {
      await openSource(page, 'about');
      await page.getByText('Something else.').waitFor();
      await page.reload();
      await page.getByText('Something else.').waitFor();
      await page.waitForTimeout(500);
      const result = await inWindowAlone<Result>({ ...application, page }, 'Books', script);
      page = await watchAgain(application);
      return result;
    };
    for (const { name, file, convert } of cases) {
      const rounds: { time: number; longest: number; converter: number }[] = [];
      for (let round = 0; round < 3; round++) {
        const converter = await measured<number>(runConverter(file, convert));
        const opening = `(${openReader})('${file.split('.')[0]}', ${AFTERWARDS})`;
        rounds.push({ converter, ...(await measured<{ time: number; longest: number }>(opening)) });
      }
      const usual = (figure: 'time' | 'longest') => middlePair(rounds.map((round) => [round[figure], round.converter]));
      yield {
        name: `first screen of a ${name}`,
        ...usual('time'),
        unit: 'ms',
        aim: 1.5,
      };
      // The bare converter holds the window for all its time.
      yield {
        name: `longest frame with a ${name}`,
        ...usual('longest'),
        unit: 'ms',
        aim: 0.5,
      };
    }
  } finally {
    rmSync(bare, { recursive: true, force: true });
    await closeAll();
  }
}
