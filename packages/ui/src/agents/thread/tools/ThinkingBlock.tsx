/*
 * Shows a model's thinking as a chip that opens to its text, or as a plain line when there is no
 * text to open.
 */
import { tx } from '@lumivane/core/i18n';
import { Lightbulb } from 'lucide-react';
import { useState } from 'react';
import { Caret, Spinner } from '../marks.tsx';
import { fmtDuration } from '../numbers.ts';

export interface ThinkingBlockProps {
  /** Empty when the model keeps its thinking to itself. */
  text: string;
  ms?: number;
  running?: boolean;
}

export function ThinkingBlock({ text, ms, running = false }: ThinkingBlockProps) {
  const [open, setOpen] = useState(false);
  // Times below a second are left out: 999 ms shows the bare label, 1000 ms the duration. A
  // running block shows none, even if ms is given.
  const took = !running && ms !== undefined && ms >= 1000;
  const head = (
    <>
      {running ? <Spinner /> : <Lightbulb size={14} aria-hidden />}
      <span className="chip-label">{took ? tx('思考了 {t}', { t: fmtDuration(ms) }) : tx('思考')}</span>
    </>
  );
  return (
    <div className="chip">
      {text ? (
        <button type="button" className="chip-head" aria-expanded={open} onClick={() => setOpen(!open)}>
          {head}
          <Caret />
        </button>
      ) : (
        <span className="chip-head">{head}</span>
      )}
      {open && <div className="chip-nested thinking-text">{text.trim()}</div>}
    </div>
  );
}
