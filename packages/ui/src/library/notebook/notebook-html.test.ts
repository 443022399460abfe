/*
 * Checks how bare environments in markdown cells are marked as formulas, and when an output falls
 * back to its plain words.
 */
import { expect, it } from 'vitest';
import { emptyCell } from './notebook-file.ts';
import { markdownOf, notebookOutputHtml } from './notebook-html.ts';

const align = '\\begin{align*}\na &= b\n\\end{align*}';
const shown = (source: string) => markdownOf({ ...emptyCell('markdown'), source });

it('takes an environment by itself for a formula', () => {
  // The label is dropped and the environment gets its own `$$` lines, while `$a$` stays as it is.
  expect(shown(`For $a$:\n${align.replace('= b', '= b \\label{one}')}`)).toBe(`For $a$:\n\n$$\n${align}\n$$\n`);
});

it.each([`$$\n${align}\n$$`, `$\n${align}\n$`, `\\[\n${align}\n\\]`, `\`\`\`tex\n${align}\n\`\`\``])(
  'leaves it alone in %j',
  (source) => expect(shown(source)).toBe(source),
);

it('shows the words of a chart that only a script would draw', () => {
  const output = (html: string) => notebookOutputHtml({ data: { 'text/html': html, 'text/plain': 'Chart' } });
  // Without its script the page is an empty div, so the plain text is shown instead.
  expect(output('<div id="a"></div><script>draw()</script>')).toContain('Chart');
  expect(output('<table><tr><td>1</td></tr></table>')).not.toContain('Chart');
});
