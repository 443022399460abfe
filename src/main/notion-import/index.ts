/*
 * Registers the handlers that list, start and cancel a Notion import, loading the service on first
 * use. They share one controller, which marks a run in progress until it settles.
 */
import { tx } from '@lumivane/core/i18n';
import { handle, sendTo } from '../channels/index.ts';

export function registerNotionImport(): void {
  let running: AbortController | undefined;

  handle('notion:list', async () => (await import('./service.ts')).listPicks());
  handle('notion:cancel', () => running?.abort());
  handle('notion:import', async ({ window }, picks) => {
    if (running) throw new Error(tx('已经有一个 Notion 导入在进行'));
    if (!Array.isArray(picks) || picks.length === 0) throw new Error(tx('没有选要导入的页面'));
    // Set before the first await, so two requests in quick succession can't both pass the check
    // above.
    running = new AbortController();
    try {
      const { importPicks } = await import('./service.ts');
      const valid = picks.filter((pick) => /^[\da-f]{32}$/.test(pick?.id));
      return await importPicks(valid, running.signal, (progress) => {
        if (window) sendTo(window, 'notion:progress', progress);
      });
    } finally {
      running = undefined;
    }
  });
}
