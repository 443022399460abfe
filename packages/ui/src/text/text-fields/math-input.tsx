/*
 * Renders a controlled text area for markdown, with a row of insert buttons above and a rendered
 * card below. A button fills its template with the selection and writes it through
 * `replaceInField`, whose input event brings the new value back by way of `onChange`. The wanted
 * cursor offset waits in a ref until the layout effect applies it after rendering. The
 * `data-latex` attribute is what the document-wide field listeners look for.
 */
import { tx } from '@lumivane/core/i18n';
import { type KeyboardEvent, type Ref, useImperativeHandle, useLayoutEffect, useRef, useState } from 'react';
import { findFormulas, MarkdownCard } from '../markdown/index.ts';
import { replaceInField } from './field-text.ts';
import { findMathContext } from './math-context.ts';

export interface MathInputProps {
  value: string;
  onChange: (value: string) => void;
  rows?: number;
  placeholder?: string;
  inputRef?: Ref<HTMLTextAreaElement | null>;
}

interface InsertButton {
  label: string;
  /** "|" stands for the selected text. */
  snippet: string;
  /** The snippet is TeX, which only a formula shows. */
  tex?: boolean;
  title?: string;
}

const tex = (label: string, snippet: string): InsertButton => ({ label, snippet, tex: true });

const buttons = (): InsertButton[] => [
  { label: '$x$', snippet: '$|$', title: tx('行内公式') },
  { label: '$$', snippet: '\n$$\n|\n$$\n', title: tx('块级公式') },
  tex('a⁄b', '\\frac{|}{}'),
  tex('x²', '^{|}'),
  tex('xₙ', '_{|}'),
  tex('√', '\\sqrt{|}'),
  tex('∑', '\\sum_{|}^{}'),
  tex('∫', '\\int_{|}^{}'),
  tex('( )', '\\left( | \\right)'),
  tex('[ ]', '\\begin{bmatrix} | &  \\\\  &  \\end{bmatrix}'),
  tex('≤', '\\le '),
  tex('≥', '\\ge '),
  tex('≠', '\\ne '),
  tex('≈', '\\approx '),
  tex('×', '\\times '),
  tex('→', '\\to '),
  tex('∞', '\\infty '),
  tex('α', '\\alpha '),
  tex('θ', '\\theta '),
  tex('π', '\\pi '),
];

/**
 * Plain text would look much the same rendered, so the card appears only if the text holds a
 * formula or something resembling markdown.
 */
const hasMarks = (text: string) =>
  findFormulas(text).length > 0 || /\*|~~|==|`|<u>|!?\[.*\]|^ {0,3}(?:#{1,6}|[-+>]|\d+[.)]) /m.test(text);

/** A text area for markdown with formulas, with buttons that insert TeX and a preview. */
export function MathInput({ value, onChange, rows = 4, placeholder, inputRef }: MathInputProps) {
  const area = useRef<HTMLTextAreaElement>(null);
  const cursor = useRef<number | null>(null);
  const [preview, setPreview] = useState(true);
  useImperativeHandle<HTMLTextAreaElement | null, HTMLTextAreaElement | null>(inputRef, () => area.current);

  // The new value is in place only after rendering.
  useLayoutEffect(() => {
    // The effect runs after every render; a null offset makes it do nothing unless a button has
    // just inserted text.
    if (cursor.current === null || !area.current) return;
    area.current.focus();
    area.current.setSelectionRange(cursor.current, cursor.current);
    cursor.current = null;
  });

  const insert = (button: InsertButton) => {
    const { selectionStart: start, selectionEnd: end } = area.current!;
    // TeX outside a formula brings its own dollar signs and loses its trailing blank: `\\le `
    // becomes `$\\le$`.
    let snippet = button.tex && !findMathContext(value, start) ? `$${button.snippet.trimEnd()}$` : button.snippet;
    // At the start of a line the block template's leading newline would only add an empty line.
    if (snippet.startsWith('\n') && (start === 0 || value[start - 1] === '\n')) snippet = snippet.slice(1);
    // With `x` selected at 0 outside a formula, the fraction gives `$\\frac{x}{}$`; the cursor
    // goes to 0 + 7 + 1 = 8, just behind the `x`. A template without "|" replaces the selection
    // and puts the cursor at its end.
    const [before, after = ''] = snippet.split('|') as [string, string?];
    const selected = snippet.includes('|') ? value.slice(start, end) : '';
    // Set before the edit, because the edit's input event may already lead to the render that
    // reads it.
    cursor.current = start + before.length + selected.length;
    replaceInField(area.current!, start, end, before + selected + after);
  };

  // Keeps typing from reaching key handlers further up the page, except for Escape, which they may
  // still need.
  const keepFromPage = (event: KeyboardEvent) => {
    if (event.key !== 'Escape') event.stopPropagation();
  };

  // Preventing the toolbar's mousedown keeps focus and selection in the text area, where `insert`
  // reads them.
  return (
    <div className="math-input">
      <div className="math-input-bar" role="toolbar" onMouseDown={(event) => event.preventDefault()}>
        {buttons().map((button) => (
          <button
            key={button.label}
            type="button"
            title={button.title ?? button.snippet.replace('|', '')}
            onClick={() => insert(button)}
          >
            {button.label}
          </button>
        ))}
        <button
          type="button"
          className="math-input-toggle"
          aria-pressed={preview}
          title={preview ? tx('收起预览') : tx('看渲染效果')}
          onClick={() => setPreview(!preview)}
        >
          {preview ? tx('预览') : tx('看渲染')}
        </button>
      </div>
      <textarea
        ref={area}
        className="text-input"
        data-latex=""
        value={value}
        rows={rows}
        placeholder={placeholder}
        spellCheck={false}
        onChange={(event) => onChange(event.target.value)}
        onKeyDown={keepFromPage}
        onKeyUp={keepFromPage}
      />
      {preview && hasMarks(value) && <MarkdownCard text={value} className="md" webImages />}
    </div>
  );
}
