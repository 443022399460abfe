/*
 * Mounts the picture view with a stubbed desktop bridge and drags it by synthetic pointer events.
 * Results are read from the pip store and not from the layout, so the test checks which place is
 * kept after a drag. The drags run in sequence on one store, and each starts where the last one
 * ended.
 */
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it, vi } from 'vitest';
import { type AppState, useAppStore } from '../../../frame/app/index.ts';
import { usePip } from './pip-store.ts';
import WorkScreenPip from './WorkScreenPip.tsx';

it('goes where it is dragged, grows by its grip, and stays as it was after Escape', async () => {
  // Tells React that `act` is in use here; without the flag it warns.
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  // Synthetic pointer events have no active pointer to capture, so capture is replaced by stubs
  // that accept everything.
  const element = { setPointerCapture: () => {}, hasPointerCapture: () => true };
  Object.assign(Element.prototype, element);
  const status = { screen: { open: true, windows: [] } };
  // Each subscription returns a function, because the component calls it on unmount.
  const desktop = {
    ...{ onChange: () => () => {}, onActivity: () => () => {}, onFrame: () => () => {}, onLiveState: () => () => {} },
    ...{ quickStatus: async () => status, live: async () => {} },
  };
  useAppStore.setState({ platform: { desktop } as unknown as AppState['platform'] });
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  await act(async () => root.render(<WorkScreenPip />));
  await act(async () => usePip.setState({ open: true, mode: 'pip' }));

  // Sends press, move, `end` and release. `end` comes before the release, so Escape can interrupt
  // the drag while the pointer is still down.
  const drag = (part: string, dx: number, dy: number, end: () => Event) => {
    const point = (type: string, x = 0, y = 0) =>
      new PointerEvent(type, { bubbles: true, buttons: 1, clientX: 500 + x, clientY: 500 + y, isPrimary: true });
    const target = document.querySelector(part)!;
    for (const event of [point('pointerdown'), point('pointermove', dx, dy), end(), point('pointerup', dx, dy)])
      act(() => void target.dispatchEvent(event));
    return usePip.getState().pos;
  };
  const escapeKey = () => new KeyboardEvent('keydown', { key: 'Escape', bubbles: true });
  const nothing = () => new Event('nothing');
  const start = usePip.getState().pos;
  // After Escape the release must not store the place to which the pointer had moved.
  expect(drag('.pip', -50, -30, escapeKey)).toEqual(start);
  // Distances count from the right and bottom edges, so 50 to the left and 30 up make them larger
  // by 50 and 30.
  expect(drag('.pip', -50, -30, nothing)).toEqual({ ...start, dx: start.dx + 50, dy: start.dy + 30 });
  // The grip is on the left edge here, so drawing it 40 to the left widens the view by 40.
  expect(drag('.pip-grip', -40, 0, nothing).w).toBe(start.w + 40);
  act(() => root.unmount());
});
