/*
 * Checks the pure helpers and small stores behind the terminal and the project palette, without
 * rendering anything. The terminal tests cover what is written after a gap or a flood of output,
 * and the palette tests cover the order and highlighting of rows.
 */
import { expect, it } from 'vitest';
import { openPaneTab, usePaneStore } from '../pane-tabs/index.ts';
import { highlightTerms, paletteProjectRows } from './projects/rows.ts';
import { newTerminalKey, terminalLabel } from './terminal/keys.ts';
import { createWriter, unseen, withoutScrolledOut } from './terminal/output.ts';

it('shows no output twice', () => {
  // The text ends at position 10, so its three letters follow positions 7, 8 and 9. Knowing 9
  // leaves `c`; knowing 10 or more leaves nothing.
  expect([0, 7, 9, 10, 12].map((known) => unseen('abc', 10, known))).toEqual(['abc', 'abc', 'c', '', '']);
});

it('skips lines that would scroll out, but no control sequence', () => {
  // Of 9000 lines, those from 3501 to 8999 stay, which makes 5499. The heads hold a sequence, or
  // the rest of one that began in earlier text, and must survive with the `0` behind them.
  const lines = Array.from({ length: 9000 }, (_, number) => `${number}\r\n`).join('');
  const tail = lines.slice(lines.indexOf('\r\n3501\r'));
  for (const head of ['1m', 'a\r\n\x1b[31m']) expect(withoutScrolledOut(head + lines)).toBe(`${head}0${tail}`);
  for (const whole of ['a\r\nb\r\n', '\r\n', 'a', '']) expect(withoutScrolledOut(whole)).toBe(whole);
});

it('fills the whole scroll-back after a flood, of which it shows little meanwhile', async () => {
  const lines = Array.from({ length: 200_000 }, (_, number) => `${number}\r\n`);
  let shown = '';
  // `done` comes in a later task, so the chunks from the loop below pile up while the first write
  // is still pending.
  const show = createWriter((text, done) => {
    shown += text;
    setTimeout(done);
  });
  for (let from = 0; from < lines.length; from += 10_000) show(lines.slice(from, from + 10_000).join(''));
  await expect.poll(() => shown.endsWith(lines.slice(-5400).join(''))).toBe(true);
  // The input is well over a million characters long, so most of it must have been skipped.
  expect(shown.length).toBeLessThan(100_000);
});

it('highlights overlapping matches once, in the case of the text', () => {
  // `arde` overlaps `gar` and adds just `de`; `a` lies within a match, and the empty term must
  // match nothing.
  const runs = highlightTerms('My Garden', ['gar', 'arde', 'a', '']).map(({ text, bold }) =>
    bold ? `[${text}]` : text,
  );
  expect(runs.join('')).toBe('My [Gar][de]n');
});

it('puts the current project first', () => {
  const projects = ['a', 'b', 'c'].map((path) => ({ path, name: path }));
  const order = (current?: string) =>
    paletteProjectRows(projects, current).map((row) => ('path' in row ? row.path : '-'));
  expect([order('c').join(''), order().join('')]).toEqual(['c-ab', '-abc']);
});

it('names terminals after the project, and numbers all but the first', () => {
  // Numbers depend on the tabs that are already open, so the store starts empty.
  usePaneStore.setState({ chat: 'a', panes: {} });
  const tabs = [1, 2, 3].map(() => openPaneTab({ kind: 'terminal', arg: newTerminalKey('a') })!);
  expect(tabs.map((tab) => terminalLabel(tab, 'C:\\code\\site\\'))).toEqual(['site', 'site 2', 'site 3']);
  expect(terminalLabel(tabs[1]!)).toBe('终端 2');
  // A title on the tab wins over the project passed in, and an empty title gives the general name.
  expect(['/code/old', ''].map((title) => terminalLabel({ ...tabs[0]!, title }, '/new'))).toEqual(['old', '终端']);
});
