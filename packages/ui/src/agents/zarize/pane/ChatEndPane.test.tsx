/*
 * Checks the handover from the provisional pane to the real composer: text typed early, focus and
 * caret must all survive the change of textarea.
 */
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it, vi } from 'vitest';
import { ComposerBox, draftOf } from '../../composer/index.ts';
import { ChatEndPane } from './ChatEndPane.tsx';

const sessionKey = '.vibe::a';
const nothing = () => {};
/**
 * Stands in for both observers and never calls back, so nothing here depends on measured sizes.
 */
class Observer {
  observe = nothing;
  disconnect = nothing;
}

it('lets one write while the conversation is read, and go on in its composer', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  vi.stubGlobal('ResizeObserver', Observer);
  vi.stubGlobal('IntersectionObserver', Observer);
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  await act(async () => root.render(<ChatEndPane sessionKey={sessionKey} messages={[]} />));
  // Nothing has been clicked: the pane itself must have focused its field on mount.
  const early = document.activeElement as HTMLTextAreaElement;
  // `setRangeText` fires no event, hence the input event by hand. It also bypasses React's
  // tracking of `value`, so React sees a change and calls the handler.
  early.setRangeText('Go on');
  await act(async () => early.dispatchEvent(new InputEvent('input', { bubbles: true })));
  expect(draftOf(sessionKey).text).toBe('Go on');
  const composer = (
    <ComposerBox sessionKey={sessionKey} placeholder="" suggestions={[]} onPick={nothing} onSend={nothing} />
  );
  await act(async () => root.render(composer));
  const box = document.querySelector('textarea')!;
  expect(box).not.toBe(early);
  // A different textarea now has the focus and the draft, with the caret at 5, the length of "Go
  // on".
  expect([document.activeElement === box, box.value, box.selectionStart]).toEqual([true, 'Go on', 5]);
  act(() => root.unmount());
});
