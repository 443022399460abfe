/*
 * Edits one item's words in an uncontrolled textarea and hands out the text with the field's
 * height. Each input arms both saving hooks. A rest reports through onRest and leaves the edit
 * open, while Escape, Enter or a blur within the window goes through finish. The done ref joins
 * these paths: once it is set, neither callback is called again.
 */
import { tx } from '@lumivane/core/i18n';
import { type KeyboardEvent, useLayoutEffect, useRef } from 'react';
import { useSaveAtRest, useSaveOnLeaving } from '../../frame/app/index.ts';
import { isComposing, isWindowLeft } from '../../kit/controls/index.ts';
import { keepTyping } from '../../kit/shortcuts/index.ts';

interface BoardTextEditorProps {
  initial: string;
  /** Enter ends the edit. */
  oneLine?: boolean;
  /** Called once, with the text and the pixels that it takes in height. */
  onDone: (text: string, height: number) => void;
  /** Called with the same whenever the typing rests. */
  onRest: (text: string, height: number) => void;
}

export function BoardTextEditor({ initial, oneLine, onDone, onRest }: BoardTextEditorProps) {
  const field = useRef<HTMLTextAreaElement>(null);
  const done = useRef(false);
  const finish = () => {
    if (done.current || !field.current) return;
    done.current = true;
    onDone(field.current.value, field.current.offsetHeight);
  };
  const typed = useSaveOnLeaving(finish);
  const rest = () => {
    // Blank text isn't reported at rest, as saving it would remove a text item that is still being
    // typed in.
    if (!done.current && field.current?.value.trim()) onRest(field.current.value, field.current.offsetHeight);
  };
  const rests = useSaveAtRest(rest);
  useLayoutEffect(() => {
    const area = field.current!;
    const focus = () => {
      if (document.activeElement === area) return;
      area.focus({ preventScroll: true });
      area.setSelectionRange(area.value.length, area.value.length);
    };
    focus();
    const again = setTimeout(focus);
    return () => clearTimeout(again);
  }, []);

  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    keepTyping(event);
    const ends = event.key === 'Escape' || (event.key === 'Enter' && (oneLine || event.metaKey || event.ctrlKey));
    // Enter or Escape may belong to an input method that is still composing, and then must not end
    // the edit.
    if (!ends || isComposing(event)) return;
    event.preventDefault();
    // This can blur the field and so run finish before the call below, which then does nothing.
    event.currentTarget.closest<HTMLElement>('.board-stage')?.focus({ preventScroll: true });
    finish();
  };
  return (
    <textarea
      ref={field}
      className="board-editor"
      aria-label={tx('输入文字')}
      placeholder={tx('输入文字')}
      defaultValue={initial}
      onInput={() => {
        typed();
        rests();
      }}
      onBlur={(event) => (isWindowLeft(event) ? rest() : finish())}
      onKeyDown={onKeyDown}
    />
  );
}
