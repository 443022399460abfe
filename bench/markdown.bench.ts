/*
 * Times Markdown rendering inside a browser page and yields rows, each a time in milliseconds
 * beside the baseline it is held against. Generated text goes to the page as an argument of
 * `evaluate`, and the timing runs there, so the way between the two processes isn't counted.
 * `stream` lets a text grow piece by piece and then renders it once as a whole; most comparisons
 * pair figures of one round, and `middlePair` picks the round.
 */
import { closeAll, openPage } from '../tests/harness/index.ts';
import { median, middlePair } from './measuring.ts';

const section = (number: number): string => `## ${number}. 一节 with a heading

A paragraph of **bold**, *italic* and \`code\` words with a [link](https://example.com/${number}) and a formula $x_{${number}}^2 + y$,
over two lines. 接下来是中文：**“重点”**后面还有字，价格是 $${number}。

- first point about item ${number}
- second point
  - with a nested one, ~~old~~ and new

| name | value | note |
| --- | ---: | --- |
| a${number} | ${number * 3} | short |
| b${number} | ${number * 7} | a longer note in a cell |

\`\`\`js
export const value${number} = compute(${number}, { fast: true });
\`\`\`

`;

/**
 * Cuts at exactly `length` UTF-16 units, so a text may end in the midst of a table or a block of
 * code. Sections differ by their number, so none repeats an earlier one.
 */
function document(length: number): string {
  let text = '';
  for (let number = 1; text.length < length; number++) text += section(number);
  return text.slice(0, length);
}

export default async function* markdownBench() {
  const page = await openPage('markdown', { offers: 'markdown' });
  try {
    await page.evaluate(() => window.markdown.loadTypesetter());
    const stream = (text: string, pieces: number) =>
      page.evaluate(
        ([source, count]) => {
          const { median, mdToHtml, streamMarkdown } = window.markdown;
          const growing = () => {
            const update = streamMarkdown({ chat: true });
            // Each call gets the whole text so far, not just the new piece: of 8,000 characters in
            // 2,000 pieces the first call gets 4, and the last one in this loop 7,996.
            for (let piece = 1; piece < count; piece++) update(source.slice(0, (source.length * piece) / count));
            update(source, true);
          };
          return { pieces: median(3, growing), once: median(9, () => mdToHtml(source, { chat: true })) };
        },
        [text, pieces] as const,
      );
    const short = document(8000);
    const eachLastBlock = (parser: 'mdToHtml' | 'plainParse') =>
      page.evaluate(
        ([source, name]) => {
          const { median, splitStreamBlocks, [name]: parse } = window.markdown;
          // The same prefixes that `stream(short, 2000)` feeds, from 4 to 8,000 characters. They
          // are split beforehand, so that only parsing is timed.
          const lastBlocks = Array.from(
            { length: 2000 },
            (_, at) => splitStreamBlocks(source.slice(0, 4 * at + 4)).blocks.at(-1) ?? '',
          );
          return median(3, () => lastBlocks.forEach((block) => void parse(block, { chat: true })));
        },
        [short, parser] as const,
      );
    // By turns, so that all meet the same load. The bare parser comes later: its options slow down all that runs after it.
    const rounds: { grown: number; rendered: number; longer: number }[] = [];
    for (let round = 0; round < 11; round++)
      rounds.push({
        grown: (await stream(short, 2000)).pieces,
        rendered: await eachLastBlock('mdToHtml'),
        longer: (await stream(document(32_000), 8000)).pieces,
      });
    // The baseline of the last of these three rows is taken after all rounds and has no partner in
    // them, so a plain median stands against it.
    const value = median(rounds.map(({ grown }) => grown));
    yield {
      name: '8,000 characters in 2,000 pieces, against rendering the last block each time',
      ...middlePair(rounds.map(({ grown, rendered }) => [grown, rendered])),
      unit: 'ms',
      aim: 1,
    };
    // Both texts grow by 4 characters a piece, so the time per piece can be compared: a flat cost
    // gives 1, while rendering the whole text anew for each piece would give about 4.
    yield {
      name: 'a piece of an answer four times as long',
      ...middlePair(rounds.map(({ grown, longer }) => [longer / 8000, grown / 2000])),
      unit: 'ms',
      aim: 1.1,
    };

    yield {
      name: '8,000 characters in 2,000 pieces, against the bare parser without formulas or cleaning',
      value,
      baseline: await eachLastBlock('plainParse'),
      unit: 'ms',
    };
    const render = await page.evaluate((text) => {
      const { mdToHtml, plainParse, median } = window.markdown;
      return Array.from({ length: 9 }, (): [number, number] => [
        median(1, () => mdToHtml(text)),
        median(1, () => plainParse(text)),
      ]);
    }, document(200_000));
    yield { name: '200 KB rendered and cleaned', ...middlePair(render), unit: 'ms', aim: 4 };

    // All three have about 50,000 characters: the code is 1,500 lines of 33 behind a fence that
    // never closes, the list 850 items of 58.
    const texts = {
      answer: document(50_000),
      code: `\`\`\`js\n${'const value = compute(1, "<a>");\n'.repeat(1500)}`,
      list: '- **point** with `code` and a [link](https://example.com)\n'.repeat(850),
    };
    const runs: Record<keyof typeof texts | 'once' | 'double', number>[] = [];
    for (let round = 0; round < 5; round++) {
      const { pieces: answer, once } = await stream(texts.answer, 2000);
      const [code, list] = [await stream(texts.code, 2000), await stream(texts.list, 2000)];
      // Again 25 characters a piece, so a cost in step with the length gives a ratio of 2.
      const double = await stream(document(100_000), 4000);
      runs.push({ answer, once, code: code.pieces, list: list.pieces, double: double.pieces });
    }
    const row = (name: string, value: keyof (typeof runs)[0], baseline: keyof (typeof runs)[0], aim: number) => ({
      name,
      ...middlePair(runs.map((run) => [run[value], run[baseline]])),
      unit: 'ms',
      aim,
    });
    yield row('50 KB in 2,000 pieces, against once', 'answer', 'once', 40);
    yield row('the same as one block of code', 'code', 'answer', 2);
    yield row('the same as one list', 'list', 'answer', 4);
    yield row('twice as long an answer', 'double', 'answer', 2.6);
  } finally {
    await closeAll();
  }
}
