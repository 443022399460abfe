/*
 * Checks reading and writing as a pair: a current file must come back character for character,
 * while empty, incomplete or older files must turn into valid cells of format 4. Most cases look
 * at the parsed model, the written file, or both.
 */
import { expect, test } from 'vitest';
import { parseNotebook, serializeNotebook } from './notebook-file.ts';

/**
 * Fields are in alphabetical order and sources are split after each line feed, just as the
 * serializer writes them; otherwise the texts could not be equal. `attachments` is unknown to the
 * model and travels in `other`.
 */
const written = {
  cells: [
    {
      attachments: { 'a.png': { 'image/png': 'iVBORw0=' } },
      cell_type: 'markdown',
      id: 'intro',
      metadata: {},
      source: ['# 标题\n', '![a](attachment:a.png)'],
    },
    {
      cell_type: 'code',
      execution_count: 2,
      id: 'code-1',
      metadata: { collapsed: true },
      outputs: [
        { name: 'stdout', output_type: 'stream', text: ['a\n', 'b'] },
        { data: { 'text/plain': ['1\n', '2'] }, execution_count: 2, metadata: {}, output_type: 'execute_result' },
      ],
      source: ['x = 1\n', '\n', 'x'],
    },
    { cell_type: 'raw', id: 'raw-1', metadata: {}, source: [] },
  ],
  metadata: { kernelspec: { name: 'python3' } },
  nbformat: 4,
  nbformat_minor: 5,
};

test('a notebook comes back as it was, with all that the model does not know', () => {
  const text = `${JSON.stringify(written, null, 1)}\n`;
  const notebook = parseNotebook(text);
  // In the model the lists of lines are joined, but only for sources and streams; the second
  // output keeps its lists.
  expect(notebook.cells[1]).toMatchObject({ source: 'x = 1\n\nx', outputs: [{ text: 'a\nb' }, {}] });
  expect(serializeNotebook(notebook)).toBe(text);
});

test('an empty file is a notebook with one empty code cell', () => {
  const notebook = parseNotebook('');
  expect(notebook).toMatchObject({ nbformat: 4, nbformat_minor: 5, cells: [{ cell_type: 'code', source: '' }] });
  // Only blank text counts as an empty notebook; broken JSON must fail, not open as one.
  expect(() => parseNotebook('{')).toThrow(SyntaxError);
});

test('cells without an id, or with a taken one, get their own', () => {
  // The first and third cells have no source and so the same hash, which makes the third count on
  // to a free id.
  const cells = [{ cell_type: 'code' }, { cell_type: 'code', id: 'a' }, { cell_type: 'code', id: 'a' }];
  const notebook = parseNotebook(JSON.stringify({ cells, nbformat: 4, nbformat_minor: 2 }));
  expect(new Set(notebook.cells.map(({ id }) => id)).size).toBe(3);
  // The ids given at the first reading are written out, so the second finds them in the file.
  expect(parseNotebook(serializeNotebook(notebook)).cells).toEqual(notebook.cells);
});

test('a notebook of format 3 keeps its code, headings and results', () => {
  const older = {
    metadata: { name: 'old' },
    nbformat: 3,
    nbformat_minor: 0,
    worksheets: [
      {
        cells: [
          { cell_type: 'heading', level: 2, source: ['Old\n', 'title'] },
          {
            cell_type: 'code',
            collapsed: false,
            input: ['print(1)\n', '2'],
            language: 'python',
            outputs: [
              { output_type: 'stream', stream: 'stderr', text: ['1\n'] },
              { output_type: 'pyout', prompt_number: 7, text: ['2'], png: 'iVBORw0=', metadata: {} },
              { output_type: 'pyerr', ename: 'E', evalue: 'v', traceback: ['t'] },
            ],
            prompt_number: 7,
          },
        ],
      },
      { cells: [{ cell_type: 'markdown', source: 'second sheet' }] },
    ],
  };
  const saved = JSON.parse(serializeNotebook(parseNotebook(JSON.stringify(older))));
  expect(saved).toMatchObject({ nbformat: 4, nbformat_minor: 5, metadata: { name: 'old' } });
  // The cells of both worksheets end up in one list, in order. The level 2 heading becomes `##`
  // with its two lines joined by a space, and `prompt_number` becomes `execution_count`.
  expect(saved.cells).toMatchObject([
    { cell_type: 'markdown', source: ['## Old title'] },
    {
      cell_type: 'code',
      execution_count: 7,
      source: ['print(1)\n', '2'],
      outputs: [
        { output_type: 'stream', name: 'stderr', text: ['1\n'] },
        { output_type: 'execute_result', execution_count: 7, data: { 'text/plain': ['2'], 'image/png': 'iVBORw0=' } },
        { output_type: 'error', ename: 'E', evalue: 'v', traceback: ['t'] },
      ],
    },
    { cell_type: 'markdown', source: ['second sheet'] },
  ]);
  // `toMatchObject` ignores extra fields, so a leftover old name needs its own check.
  expect(saved.cells[1]).not.toHaveProperty('input');
});
