import { tx } from '@lumivane/core/i18n';
import { useAppStore } from '../../frame/app/index.ts';
import { registerReader, registerSourceAction } from '../reading/index.ts';

registerReader(
  ['inkbook'],
  () => tx('手写笔记'),
  () => import('./notebook/NotebookReader.tsx'),
);
registerReader(
  ['inkcanvas'],
  () => tx('手写画布'),
  () => import('./canvas/CanvasReader.tsx'),
);
registerSourceAction({
  id: 'export-ink',
  label: () => tx('导出 PDF…'),
  when: ({ kind }) =>
    (kind === 'inkbook' || kind === 'inkcanvas') && Boolean(useAppStore.getState().platform?.exporter),
  async run(source) {
    const { exportInkbookPdf, exportCanvasPdf } = await import('./export/paper-pdf.ts');
    await (source.kind === 'inkbook' ? exportInkbookPdf : exportCanvasPdf)(source.set, source);
  },
});
