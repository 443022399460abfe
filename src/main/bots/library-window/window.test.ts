import type { AppWindow } from '@lumivane/runtime';
import { expect, it } from 'vitest';
import { createLibraryWindow } from './window.ts';

it('tells a page of runs that have read cards in a window that is closed by now', async () => {
  const told: unknown[] = [];
  let page = 0;
  const library = createLibraryWindow(() => {
    const id = ++page;
    const send = (_channel: string, call: number, ...[, , runId, hasMoved]: unknown[]) => {
      told.push([id, runId, hasMoved]);
      queueMicrotask(() => library.done({ page: id } as never, call, { ok: true, items: [] }));
    };
    return { id, on() {}, isDestroyed: () => false, destroy() {}, send } as unknown as AppWindow;
  });
  const call = async (runId: string) => {
    const opened = library.open();
    library.ready({ page } as never);
    await opened;
    await library.run('app_state', {}, { runId });
  };
  await call('one');
  library.close();
  for (const runId of ['one', 'one', 'other']) await call(runId);
  expect(told).toEqual([
    [1, 'one', false],
    [2, 'one', true],
    [2, 'one', false],
    [2, 'other', false],
  ]);
});
