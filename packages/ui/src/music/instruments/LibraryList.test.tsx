/*
 * Checks that LibraryList scrolls to a pack that was chosen before the list contained it.
 */
import type { LibraryPack } from '@lumivane/core/music';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { expect, it, vi } from 'vitest';
import { useInstrumentBrowser } from './browser.ts';
import { LibraryList } from './LibraryList.tsx';

it('goes to a new pack also when the list has it later', async () => {
  vi.stubGlobal(
    'ResizeObserver',
    class {
      /**
       * The stub never reports a size, so rows are measured only by the list's own direct calls.
       */
      observe() {}
      disconnect() {}
    },
  );
  const { setState: set } = useInstrumentBrowser;
  const pack = (id: string) => ({ id, name: id, status: { state: 'installed' } }) as LibraryPack;
  // The hundred sounds of the open pack push the new one more than 3000 pixels down.
  const entries = { old: Array.from({ length: 100 }, (_, at) => `sound ${at}`), new: ['pad'] };
  set({ order: ['old'], expanded: new Set(['old']), entries, packs: { old: pack('old'), new: pack('new') } });
  const page = document.createElement('div');
  const root = createRoot(page);
  flushSync(() => root.render(<LibraryList />));
  flushSync(() => set({ cursor: { pack: 'new' } }));
  const list = page.querySelector('.mu-lib-list')!;
  // The chosen pack has no row yet, so nothing may scroll.
  expect(list.scrollTop).toBe(0);
  flushSync(() => set({ order: ['old', 'new'] }));
  await expect.poll(() => list.scrollTop).toBeGreaterThan(3000);
  root.unmount();
});
