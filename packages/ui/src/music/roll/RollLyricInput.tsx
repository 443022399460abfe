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
  /** What was typed and asked for while the words before were still being split. */
  const meanwhile = useRef<{ isTyped: boolean; direction?: LyricDirection }>({ isTyped: false });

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
    box.focus({ preventScroll: true });
    if (busy.current) return;
    box.value = controller.lyrics.lyricText(id);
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

  const commit = async (asked: LyricDirection) => {
    const box = input.current;
    if (!box) return;
    if (busy.current) {
      if (meanwhile.current.isTyped || asked === 'end') meanwhile.current.direction = asked;
      return;
    }
    busy.current = true;
    try {
      let at = id;
      for (let direction: LyricDirection | undefined = asked; direction; direction = meanwhile.current.direction) {
        meanwhile.current = { isTyped: false };
        const text = box.value;
        // The next letters are the next note's.
        box.select();
        const next = await controller.lyrics.lyricCommit(at, text, direction);
        if (!next || !input.current) return;
        at = next.id;
        // Words that found no note are shown in any case.
        const isRest = next.text !== controller.lyrics.lyricText(at);
        if (meanwhile.current.isTyped && !isRest) continue;
        box.value = next.text;
        box.select();
      }
      if (meanwhile.current.isTyped) void controller.lyrics.lyricTyping(at, box.value);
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
    // Between words that follow so soon a space is only a space: they are split together.
    if (event.key === ' ' && busy.current && meanwhile.current.isTyped) return;
    const direction = KEYS[event.key]?.(event);
    if (direction) void commit(direction);
    else if (event.key === 'Escape') void controller.lyrics.endLyric(false);
    else return;
    event.preventDefault();
  };

  const typed = () => {
    meanwhile.current.isTyped = true;
    if (!busy.current) void controller.lyrics.lyricTyping(id, input.current?.value ?? '');
  };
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
