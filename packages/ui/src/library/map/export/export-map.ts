/*
 * Saves a map as a Markdown or PDF outline. Both ways find the map by its key, have `outlineOf`
 * gather its unfolded cards, and save the resulting bytes under a name made from the title.
 */
import { tx } from '@lumivane/core/i18n';
import { exporting, fileNameOf, saveBytes, useAppStore } from '../../../frame/app/index.ts';
import { outlineMarkdown } from './markdown.ts';
import { type OutlineOptions, outlineOf } from './outline.ts';

const openMap = (key: string) => useAppStore.getState().vault?.map(key);

export const exportMarkdown = (key: string, options: OutlineOptions): Promise<void> =>
  exporting(async () => {
    const map = openMap(key);
    if (!map) return;
    const text = outlineMarkdown(await outlineOf(map, options));
    await saveBytes(`${fileNameOf(map.title)}.md`, new TextEncoder().encode(text));
  });

export const exportOutlinePdf = (key: string, options: OutlineOptions): Promise<void> =>
  exporting(async () => {
    const map = openMap(key);
    const { platform, showToast } = useAppStore.getState();
    // Without a map or a platform exporter it ends before the toast, and nothing is saved.
    if (!map || !platform?.exporter) return;
    showToast(tx('正在生成 PDF…'));
    // Loaded on demand, so Markdown exports don't need the code for printed pages.
    const { outlineHtml } = await import('./outline-pdf.ts');
    const bytes = await platform.exporter.pdf(await outlineHtml(map.title, await outlineOf(map, options)));
    await saveBytes(`${fileNameOf(map.title)}.pdf`, bytes);
  });
