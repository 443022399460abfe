/*
 * Tests both ends of the talk with the model: which lines are offered as possible headings, and
 * how its reply becomes a tree. No model is called.
 */
import { describe, expect, it, vi } from 'vitest';
import { candidatesPrompt, parseContents } from './ai-outline.ts';

vi.mock('../../cards/index.ts', () => ({}));

const line = (text: string, size = 10, y = 0.5) => ({ text, size, y });
const body = (count: number) => Array.from({ length: count }, (_, n) => line(`body ${n}`));
/**
 * Drops the opening sentence with the page count and leaves one string per candidate.
 */
const candidates = (...pages: ReturnType<typeof line>[][]) => candidatesPrompt(pages).split('\n').slice(1);

describe('heading candidates', () => {
  it('are large or numbered lines of a heading’s length', () => {
    // The body lines hold the median at 10, so 11.5 just reaches the ratio of 1.15. "X" is too
    // short, 141 letters are too long, and 1999 has no space after its number.
    const first = [line(' Big   one ', 11.5), line('X', 30), line('x'.repeat(141), 30), line('1999'), ...body(9)];
    expect(candidates(first, [line('2.3) Two'), line('第十二章 终'), line('iv. Four'), line('三、其他')])).toEqual([
      'p1 s1.15 | Big one',
      'p2 s1.00 | 2.3) Two',
      'p2 s1.00 | 第十二章 终',
      'p2 s1.00 | iv. Four',
      'p2 s1.00 | 三、其他',
    ]);
  });

  it('are each page’s first lines when there are too few', () => {
    // Two large lines are under the minimum of three, so up to three first lines per page are
    // taken: 3 + 1.
    expect(candidates([line('Big', 20), ...body(5)], [line('Big', 20)])).toHaveLength(4);
    expect(() => candidates([], [])).toThrow('没有可读取的文字层');
  });

  it('are the largest 900, in their order', () => {
    const found = candidates(
      Array.from({ length: 950 }, (_, n) => line(`${n} Step`)),
      [line('End', 20)],
    );
    // Of 951 lines the large one stays, and equal ones keep their order, which leaves steps 0 to
    // 898.
    expect([found.length, ...found.slice(-2)]).toEqual([900, 'p1 s1.00 | 898 Step', 'p2 s2.00 | End']);
  });
});

it('reads a reply into a tree whose entries lie in the document', () => {
  const pages = [[line('One more thing', 10, 0.2), line('ONE', 18, 0.53)], []];
  // Pages 3 and 0 do not exist. "One" matches both lines of page 1; the larger wins, and 0.53 less
  // the headroom of 0.03 gives 0.5.
  const reply =
    'Here:\n```\n1 | 1 | One\r\n3 | p2 | $|x|$\n2 | 3 | Beyond\n| 2 | 2 | Table |\n1 | 0 | Before\n1|2|Two\n```';
  expect(parseContents(reply, pages)).toMatchObject([
    { title: 'One', page: 1, y: 0.5, children: [{ title: '$|x|$', page: 2 }, { title: 'Table' }] },
    { title: 'Two', y: undefined, children: [] },
  ]);
});
