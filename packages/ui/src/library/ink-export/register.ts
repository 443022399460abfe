/*
 * Registers two export actions for sources, one for handwritten paper and one for sources with
 * annotations. Both are offered only where the platform has an exporter, and both load the code
 * that does the export when they are run.
 */
import { tx } from '@lumivane/core/i18n';
import type { SourceEntry } from '@lumivane/core/library';
import { useAppStore } from '../../frame/app/index.ts';
import { registerSourceAction } from '../reading/index.ts';

const canPrint = (): boolean => Boolean(useAppStore.getState().platform?.exporter);

/**
 * Looks at the card itself and at its parts, since either can hold the place in this source.
 */
const hasMarkedText = ({ set, path }: SourceEntry): boolean =>
  (useAppStore.getState().vault?.known.allCards() ?? []).some(
    (card) =>
      card.set === set &&
      [card, ...(card.parts ?? [])].some(({ source, anchor }) => source === path && anchor?.type === 'doc'),
  );

// `InkFrame` picks this action out by its id to put it in its bar.
registerSourceAction({
  id: 'export-ink',
  label: () => tx('导出 PDF…'),
  when: ({ kind }) => (kind === 'inkbook' || kind === 'inkcanvas') && canPrint(),
  async run(source) {
    const { exportInkbookPdf, exportCanvasPdf } = await import('./paper-pdf.ts');
    await (source.kind === 'inkbook' ? exportInkbookPdf : exportCanvasPdf)(source.set, source);
  },
});
registerSourceAction({
  id: 'export-annotated',
  label: () => tx('导出带批注的 PDF…'),
  when: (source) => canPrint() && (source.kind === 'pdf' || hasMarkedText(source)),
  run: async (source) =>
    source.kind === 'pdf'
      ? (await import('./annotated-pdf.ts')).exportAnnotatedPdf(source.set, source)
      : (await import('./annotated-text.ts')).exportAnnotatedText(source.set, source),
});
