/*
 * Checks that rehearseOpening puts the shared view back after its work. The mocked controller has
 * just the members the rehearsal calls, and its showAll writes other values into the store.
 */
import { expect, it, vi } from 'vitest';
import { useArrangeView } from '../../state/index.ts';
import { rehearseOpening } from './rehearsal.ts';
import type { ArrangeElements } from './viewport.ts';

// The real one needs a browser's canvases.
vi.mock('./controller.ts', () => ({
  ArrangeController: class {
    painters = { content: { paint() {} } };
    measure() {}
    showAll() {
      useArrangeView.setState({ pxPerTick: 0.5, originTick: 0, scrollY: 0 });
    }
    dispose() {}
  },
}));

it('leaves the view alone, which may be that of a song that has just come', () => {
  const view = { pxPerTick: 0.2, originTick: 960, scrollY: 30 };
  useArrangeView.setState(view);
  const moved = vi.fn();
  useArrangeView.subscribe(moved);
  rehearseOpening({ lanes: document.createElement('div') } as unknown as ArrangeElements);
  // Without this, the test would also pass if the rehearsal had never touched the view.
  expect(moved).toHaveBeenCalled();
  expect(useArrangeView.getState()).toMatchObject(view);
});
