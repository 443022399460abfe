import { tx } from '@lumivane/core/i18n';
import { type KeyboardEvent, type SyntheticEvent, useCallback, useEffect, useLayoutEffect, useRef } from 'react';
import { isComposing, isWindowLeft } from '../../kit/controls/index.ts';
import { usePianoRoll } from '../state/index.ts';
import type { PianoRollController } from './controller.ts';
import type { LyricDirection } from './lyrics.ts';

const stop = (event: SyntheticEvent) => event.stopPropagation();

const KEYS: Record<string, (event: KeyboardEvent) => LyricDirection> = {
  Tab: ({ shiftKey }) => (shiftKey ? 'prev' : 'next'),
  ' ': () => 'next',
  Enter: () => 'end',
};

/** The field over a note in which its lyric is typed, from note to note. */
export function RollLyricInput({ controller, id }: { controller: PianoRollController; id: string }) {
  const input = useRef<HTMLInputElement>(null);
  const busy = useRef(false);

  const place = useCallback(() => {
    const rect = controller.view.noteRect(id);
    if (!rect || !input.current) return;
    Object.assign(input.current.style, {
      left: `${Math.round(Math.max(0, rect.x))}px`,
      top: `${Math.round(rect.y - 3)}px`,
      width: `${Math.max(56, rect.w)}px`,
      height: `${Math.max(20, rect.h + 6)}px`,
    });
  }, [controller, id]);
  useLayoutEffect(() => {
    place();
    return usePianoRoll.subscribe(place);
  }, [place]);

  useEffect(() => {
    const box = input.current;
    if (!box) return;
    if (!busy.current) box.value = controller.lyrics.lyricText(id);
    box.focus({ preventScroll: true });
    box.select();
  }, [controller, id]);

  // The arrow keys then move the notes, and not whatever comes next on the page.
  useLayoutEffect(() => {
    const box = input.current;
    return () => {
      if (box && document.activeElement === box)
        box.closest<HTMLElement>('.mu-roll-body')?.focus({ preventScroll: true });
    };
  }, []);

  const commit = async (direction: LyricDirection) => {
    const box = input.current;
    if (busy.current || !box) return;
    busy.current = true;
    try {
      const next = await controller.lyrics.lyricCommit(id, box.value, direction);
      if (!next || !input.current) return;
      input.current.value = next.text;
      input.current.select();
    } finally {
      busy.current = false;
    }
  };

  // A press on another track takes the box away before it has lost the focus.
  useEffect(() => {
    const leave = ({ target }: PointerEvent) => {
      if (target !== input.current) void commit('end');
    };
    window.addEventListener('pointerdown', leave, true);
    return () => window.removeEventListener('pointerdown', leave, true);
  });

  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    event.stopPropagation();
    if (isComposing(event)) return;
    const direction = KEYS[event.key]?.(event);
    if (direction) void commit(direction);
    else if (event.key === 'Escape') void controller.lyrics.endLyric(false);
    else return;
    event.preventDefault();
  };

  const typed = () => void controller.lyrics.lyricTyping(id, input.current?.value ?? '');
  return (
    <input
      ref={input}
      className="mu-roll-lyric"
      aria-label={tx('歌词')}
      spellCheck={false}
      autoComplete="off"
      onKeyDown={onKeyDown}
      onInput={typed}
      onPaste={() => setTimeout(typed)}
      onBlur={(event) => {
        if (!isWindowLeft(event) && !busy.current && controller.lyrics.lyricOpen) void commit('end');
      }}
      onPointerDown={stop}
      onDoubleClick={stop}
    />
  );
}
