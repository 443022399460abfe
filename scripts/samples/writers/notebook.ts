/*
 * Makes a Jupyter notebook from markdown by walking through its fenced pieces in order. Words
 * between fences become markdown cells, `python` fences become numbered code cells, and `output`
 * fences add to the cell before them. The cells are then written as JSON.
 */
import { drawing } from '../drawings.ts';
import type { Source } from '../quotes.ts';
import { takeMarks } from '../quotes.ts';

/**
 * Lines keep their newline, as the notebook format has them: `a\nb` gives `a\n` and `b`. An empty
 * text gives no lines.
 */
const lines = (text: string): string[] => text.match(/[^\n]*\n|[^\n]+$/g) ?? [];

/** A fenced piece of code, and behind `python` the name of the drawing that it makes; or what the code before it prints. */
const FENCE = /^```(python|output) ?([\w-]*)\n([\s\S]*?)\n```$/gm;

interface Cell {
  cell_type: 'markdown' | 'code';
  id: string;
  metadata: object;
  source: string[];
  execution_count?: number;
  outputs?: object[];
}

/** A notebook of a markdown text, whose fenced code can be run. */
export function notebook(markdown: string): Source {
  const { text, marked } = takeMarks(markdown);
  if (marked.size > 0) throw new Error('Cards quote no notebooks here');
  const cells: Cell[] = [];
  // The id counts the cells before the push, so ids run from `cell-1` without repeats.
  const add = (cell_type: Cell['cell_type'], source: string, more: Partial<Cell> = {}) =>
    cells.push({ cell_type, id: `cell-${cells.length + 1}`, metadata: {}, source: lines(source), ...more });
  const addWords = (words: string) => void (words.trim() && add('markdown', words.trim()));
  // `end` is where the last fence stopped; `count` numbers the code cells alone.
  let [end, count] = [0, 0];
  for (const { 0: whole, 1: kind, 2: shown, 3: code = '', index } of text.matchAll(FENCE)) {
    addWords(text.slice(end, index));
    end = index + whole.length;
    if (kind === 'output') {
      // Output goes to the last cell, so no words may stand between it and its code: they would
      // make a markdown cell, which has no `outputs`. The pattern leaves out the newline before
      // the closing fence, so it is put back.
      cells.at(-1)?.outputs?.push({ output_type: 'stream', name: 'stdout', text: lines(`${code}\n`) });
      continue;
    }
    count++;
    // With no name behind `python`, `data` and `result` stay empty and the cell starts without
    // outputs.
    const data = shown && { 'image/svg+xml': lines(drawing(shown).trimEnd()), 'text/plain': [shown] };
    const result = data && { output_type: 'execute_result', execution_count: count, metadata: {}, data };
    add('code', code, { execution_count: count, outputs: result ? [result] : [] });
  }
  addWords(text.slice(end));
  const metadata = { kernelspec: { display_name: 'Python 3', language: 'python', name: 'python3' } };
  const file = { cells, metadata, nbformat: 4, nbformat_minor: 5 };
  return { bytes: `${JSON.stringify(file, null, 1)}\n`, quotes: new Map() };
}
