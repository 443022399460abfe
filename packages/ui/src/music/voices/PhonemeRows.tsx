/*
 * Edits the sounds of a note as a controlled list: the rows belong to the parent, and each edit
 * hands back a whole new array.
 */
import { tx } from '@lumivane/core/i18n';
import { DialogNumberField } from '../dialogs/index.ts';
import type { PhonemeRow } from './tune.ts';

interface PhonemeRowsProps {
  rows: readonly PhonemeRow[];
  onChange: (rows: PhonemeRow[]) => void;
}

/** The sounds of one note, each with by how much it comes later than by itself. */
export function PhonemeRows({ rows, onChange }: PhonemeRowsProps) {
  // Copies the changed row and passes the others on as they are, so `rows` is never written to.
  // Rows are found by position, since the same sound may occur twice in a note.
  const set = (index: number, change: Partial<PhonemeRow>) =>
    onChange(rows.map((row, at) => (at === index ? { ...row, ...change } : row)));
  return (
    <section className="mu-dl-sec" data-sec="phonemes">
      {rows.map(({ ph, off }, index) => (
        <div key={index} className="mu-tune-ph">
          <input
            className="mu-mx-text"
            aria-label={tx('音素')}
            value={ph}
            onChange={({ target }) => set(index, { ph: target.value })}
          />
          <DialogNumberField
            label={tx('推后')}
            value={off}
            unit="ms"
            onChange={(value) => value !== null && set(index, { off: value })}
          />
        </div>
      ))}
    </section>
  );
}
