import { tx } from '@lumivane/core/i18n';
import { useLayoutEffect, useRef } from 'react';
import { useAppStore } from '../../../frame/app/index.ts';
import { useFocusInside } from '../../../kit/controls/index.ts';

/** What is in the box, kept from one opening to the next. `isEarly` when it was typed before the box had loaded. */
export const typed = { query: '', isEarly: false };

/** Takes the keys while the box is loaded for the first time; they must not land in the text behind it. */
export function SearchOpening() {
  const input = useRef<HTMLInputElement>(null);
  useFocusInside(input);
  useLayoutEffect(() => input.current?.focus(), []);
  return (
    <input
      ref={input}
      aria-label={tx('搜索')}
      // In a field without room Chromium puts each Arabic or Hebrew letter before the last.
      style={{ position: 'fixed', top: 0, width: '10em', opacity: 0, pointerEvents: 'none' }}
      onChange={({ currentTarget }) => Object.assign(typed, { query: currentTarget.value, isEarly: true })}
      onKeyDown={({ key }) => key === 'Escape' && useAppStore.getState().patch({ searchOpen: false })}
    />
  );
}
