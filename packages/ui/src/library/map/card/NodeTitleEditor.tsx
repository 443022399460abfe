import { tx } from '@lumivane/core/i18n';
import { mergeTexts } from '@lumivane/core/text';
import { type KeyboardEvent, type PointerEvent, type SyntheticEvent, useLayoutEffect, useRef, useState } from 'react';
import { isComposing, isWindowLeft } from '../../../kit/controls/index.ts';
import { keepTyping } from '../../../kit/shortcuts/index.ts';
import { useSaveTitle } from '../../cards/index.ts';
import { caretIndexAtX } from './caret-index.ts';
import { isPlaceholderTitle } from './placeholder-titles.ts';

const MOST_TRIES = 20;

interface NodeTitleEditorProps {
  card: string;
  /** The card's title, also when it changes meanwhile. */
  initial: string;
  /** Called once, with null when nothing was changed. */
  onDone: (title: string | null) => void;
  /** Called with the title whenever the typing rests. */
  onRest: (title: string) => void;
}

const stop = (event: SyntheticEvent) => event.stopPropagation();

export function NodeTitleEditor({ card, initial, onDone, onRest }: NodeTitleEditorProps) {
  const [former] = useState(initial);
  const start = isPlaceholderTitle(former) ? '' : former;
  const field = useRef<HTMLInputElement>(null);
  const done = useRef(false);
  const saved = useRef(former);

  /** The title together with what others have made of it meanwhile; null when nothing was typed since it was saved. */
  const merged = (text: string): string | null => {
    if (text === saved.current) return null;
    const title = mergeTexts(saved.current, text, initial);
    saved.current = text;
    return title;
  };
  const end = (text: string | null) => {
    if (done.current) return;
    done.current = true;
    if (text !== null && (text !== '' || start !== '')) return onDone(merged(text));
    // What was saved on the way is taken back, unless others have changed it since.
    onDone(saved.current !== former && saved.current === initial ? former : null);
  };
  const rest = () => {
    const text = field.current?.value.trim();
    const title = text && !done.current && merged(text);
    if (title) onRest(title);
  };
  const typed = useSaveTitle(card, () => field.current && end(field.current.value.trim()), rest);

  // Before the next key comes.
  useLayoutEffect(() => {
    let tries = 0;
    let frame = 0;
    const takeFocus = () => {
      const input = field.current;
      if (!input) return;
      input.focus({ preventScroll: true });
      if (document.activeElement !== input) {
        if (++tries < MOST_TRIES) frame = requestAnimationFrame(takeFocus);
      } else if (input.value === start && matchMedia('(hover: hover)').matches) input.select();
      else input.setSelectionRange(input.value.length, input.value.length);
    };
    takeFocus();
    return () => cancelAnimationFrame(frame);
  }, [start]);

  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    keepTyping(event);
    if (isComposing(event)) return;
    // The key that has opened the editor may still be held.
    if (event.repeat && (event.key === 'Enter' || event.key === 'Tab')) return event.preventDefault();
    if (event.key === 'Enter') end(event.currentTarget.value.trim());
    // What a card without a title is called so far stands nowhere else.
    else if (event.key === 'Escape') end(start === '' ? event.currentTarget.value.trim() : null);
    else return;
    event.preventDefault();
  };

  const onPointerUp = ({ pointerType, currentTarget: input, clientX }: PointerEvent<HTMLInputElement>) => {
    const all = input.value.length > 0 && input.selectionStart === 0 && input.selectionEnd === input.value.length;
    if (pointerType === 'mouse' || !all) return;
    requestAnimationFrame(() => {
      const caret = caretIndexAtX(input, clientX);
      input.setSelectionRange(caret, caret);
    });
  };

  return (
    <input
      ref={field}
      className="title-edit nodrag nopan nowheel"
      data-latex=""
      defaultValue={start}
      placeholder={tx('标题')}
      aria-label={tx('标题')}
      autoComplete="off"
      onInput={typed}
      onKeyDown={onKeyDown}
      onPointerUp={onPointerUp}
      onBlur={(event) => (isWindowLeft(event) ? rest() : end(event.currentTarget.value.trim()))}
      onPointerDown={stop}
      onMouseDown={stop}
      onClick={stop}
      onDoubleClick={stop}
    />
  );
}
