/*
 * Mounts the editor in a real document and tells two kinds of focus loss apart: one that only lets
 * the typing rest, and one that ends the edit.
 */
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it, vi } from 'vitest';
import { BoardTextEditor } from './BoardTextEditor.tsx';

it('ends when another field is used, and not when another window is', () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  const [done, rested] = [vi.fn(), vi.fn()];
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  act(() => root.render(<BoardTextEditor initial="Roses" onDone={done} onRest={rested} />));
  const field = document.querySelector('textarea')!;
  field.value = 'Roses are red';
  // A dispatched event moves no focus, so the field is still the active element, unlike after
  // blur() below.
  act(() => void field.dispatchEvent(new FocusEvent('focusout', { bubbles: true })));
  expect(done).not.toHaveBeenCalled();
  expect(rested).toHaveBeenCalledExactlyOnceWith('Roses are red', expect.any(Number));
  act(() => field.blur());
  expect(done).toHaveBeenCalledExactlyOnceWith('Roses are red', expect.any(Number));
  act(() => root.unmount());
});
