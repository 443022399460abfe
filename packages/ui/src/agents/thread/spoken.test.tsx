/*
 * Drives useSpokenThread through a component that renders nothing else and reads the words from
 * the shadow root that speech attaches.
 */
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it, vi } from 'vitest';
import { useSpokenThread } from './spoken.ts';

// React's act warns about an environment not set up for it unless this global is true.
vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);

function Thread(props: Parameters<typeof useSpokenThread>[0]) {
  useSpokenThread(props);
  return null;
}

it('says the end of an answer once it is there, and what waits for the user', async () => {
  const attach = vi.spyOn(Element.prototype, 'attachShadow');
  const root = createRoot(document.createElement('div'));
  let text = 'Old.';
  const show = (running: boolean, card?: { id: number; title: string; detail: string }) =>
    act(async () => root.render(<Thread running={running} answer={() => text} card={card} />));
  const said = () =>
    (attach.mock.results[0]?.value as ShadowRoot | undefined)?.querySelector('[role=status]')?.textContent;
  // The first render is idle, so "Old." is never announced as a new answer.
  await show(false);
  await show(true);
  text = 'First.\n\nAll **done**.';
  await show(true);
  // The answer still runs, so nothing has been spoken and no shadow root exists yet.
  expect(said()).toBeUndefined();
  await show(false);
  await vi.waitFor(() => expect(said()).toBe('All done.'));
  await show(true, { id: 1, title: 'Run', detail: 'rm a.txt' });
  await vi.waitFor(() => expect(said()).toBe('Run：rm a.txt。按 ↑ 再按 Tab 去回答'));
  act(() => root.unmount());
});
