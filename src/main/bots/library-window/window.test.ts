/*
 * Plays the page with a stub that answers each call at once, then checks what knowledge a
 * conversation gets sent when its window has changed.
 */
import type { AppWindow } from '@lumivane/runtime';
import { expect, it } from 'vitest';
import { createLibraryWindow } from './window.ts';

it('tells a page what bots have read in a window that is closed by now', async () => {
  const told: unknown[] = [];
  let page = 0;
  const library = createLibraryWindow(() => {
    const id = ++page;
    const send = (_channel: string, call: number, ...[, , session, known]: unknown[]) => {
      // Cloned because `run` later merges the reply into this same object, which would turn a
      // recorded `{}` into the owl entry.
      told.push([id, session, structuredClone(known)]);
      queueMicrotask(() => library.done({ page: id } as never, call, { ok: true, items: [], known: { owl: 'Hunts' } }));
    };
    return { id, on() {}, isDestroyed: () => false, destroy() {}, send } as unknown as AppWindow;
  });
  const call = async (session: string, hasReadCards = false) => {
    const opened = library.open();
    // `open` has already created the window synchronously, so `page` is current; awaiting `opened`
    // before this would stall until the start timeout.
    library.ready({ page } as never);
    await opened;
    await library.run('app_state', {}, { session, hasReadCards });
  };
  await call('one');
  library.close();
  for (const session of ['one', 'one', 'other']) await call(session);
  await call('before the start', true);
  expect(told).toEqual([
    [1, 'one', null],
    [2, 'one', { owl: 'Hunts' }],
    [2, 'one', null],
    [2, 'other', null],
    [2, 'before the start', {}],
  ]);

  // Who called long ago is forgotten, and must read again.
  for (let run = 0; run < 60; run++) await call(`routine ${run}`);
  // With 50 remembered, the 60 routines have pushed out 'one', while 'routine 59' still carries
  // its owl into window 3.
  library.close();
  for (const session of ['one', 'routine 59']) await call(session, true);
  expect(told.slice(-2)).toEqual([
    [3, 'one', {}],
    [3, 'routine 59', { owl: 'Hunts' }],
  ]);
});
