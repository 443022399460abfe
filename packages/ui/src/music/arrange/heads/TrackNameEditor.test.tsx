/*
 * Checks that renaming ends when focus leaves the field, but not when a blur comes because the
 * whole window was left.
 */
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it, vi } from 'vitest';
import { TrackNameEditor } from './TrackNameEditor.tsx';

it('goes on after a look at another window, where the next keys would delete the track', () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  const done = vi.fn();
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  act(() => root.render(<TrackNameEditor trackId="t1" name="Bass" onDone={done} />));
  const field = document.querySelector('input')!;
  // The event is sent without moving focus, so the field is still the active element, as when the
  // window changes.
  act(() => void field.dispatchEvent(new FocusEvent('focusout', { bubbles: true })));
  expect(done).not.toHaveBeenCalled();
  act(() => field.blur());
  expect(done).toHaveBeenCalledOnce();
  act(() => root.unmount());
});
