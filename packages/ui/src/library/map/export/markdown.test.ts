import { expect, it } from 'vitest';
import { outlineMarkdown } from './markdown.ts';

it('writes upper cards as headings and the others as a nested list that Markdown reads the same way', () => {
  const text = outlineMarkdown([
    { depth: 0, title: '纸', pieces: [] },
    {
      depth: 1,
      title: '来历',
      pieces: [{ text: 'one\n\ntwo' }, { source: '— a_b*.pdf, p. 3' }, { text: '想法', note: true }],
    },
    { depth: 2, title: '', pieces: [{ text: 'a\nb' }, { picture: 'data:,' }] },
    { depth: 3, title: '帘\n床', pieces: [{ text: '- x\n- y', note: true }] },
    ...['1. *First*', '# 2', '+ more'].map((title) => ({ depth: 3, title, pieces: [] })),
  ]);
  expect(text).toBe(`# 纸

## 来历

> one
>
> two

— a_b\\*.pdf, p. 3

想法

- > a
  > b

  ![](data:,)

  - 帘 床

    - x
    - y

  - 1\\. *First*

  - \\# 2

  - \\+ more
`);
});
