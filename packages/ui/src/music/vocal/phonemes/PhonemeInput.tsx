/*
 * Lets the user type a note's phonemes in a field over the note, and commits them as an override.
 * Leaving the field is what finishes the edit: Enter and Escape both blur it, and the blur runs
 * end, which closes the field in the shared editor state and saves if the text changed.
 */
import { tx } from '@lumivane/core/i18n';
import { type KeyboardEvent, useEffect, useRef } from 'react';
import { isComposing, isWindowLeft } from '../../../kit/controls/index.ts';
import { commitEdit } from '../../edits/index.ts';
import { useVocalEditor } from '../../state/index.ts';

const MIN_WIDTH = 80;
const read = (text: string) => text.split(/\s+/).filter(Boolean);

interface PhonemeInputProps {
  noteId: string;
  phonemes: readonly string[];
  x: number;
  width: number;
}

/** The phonemes of one note as text, over the note. */
export function PhonemeInput({ noteId, phonemes, x, width }: PhonemeInputProps) {
  const input = useRef<HTMLInputElement>(null);
  // Kept from the first render, so a later change of phonemes doesn't alter what the text is
  // compared with or what Escape restores.
  const given = useRef(phonemes.join(' '));
  useEffect(() => {
    input.current?.focus({ preventScroll: true });
    input.current?.select();
  }, []);
  const end = () => {
    // Once phonEdit has moved on from this note, a further blur does nothing, so one edit is not
    // committed twice.
    if (useVocalEditor.getState().phonEdit !== noteId) return;
    useVocalEditor.setState({ phonEdit: null });
    const typed = read(input.current?.value ?? '');
    if (typed.length === 0 || typed.join(' ') === given.current) return;
    void commitEdit([{ cmd: 'setPhonemeOverride', noteId, phonemes: typed, offsets: null }], tx('改音素'));
  };
  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    event.stopPropagation();
    if (isComposing(event)) return;
    // Putting the old text back before the blur makes end find no change, which is how Escape
    // cancels.
    if (event.key === 'Escape') event.currentTarget.value = given.current;
    if (event.key === 'Enter' || event.key === 'Escape') event.currentTarget.blur();
  };
  return (
    <input
      ref={input}
      className="mu-phon-input"
      aria-label={tx('音素')}
      defaultValue={given.current}
      spellCheck={false}
      autoComplete="off"
      style={{ left: Math.max(0, x), width: Math.max(MIN_WIDTH, width) }}
      onBlur={(event) => isWindowLeft(event) || end()}
      onKeyDown={onKeyDown}
      onPointerDown={(event) => event.stopPropagation()}
    />
  );
}
