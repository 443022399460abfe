/*
 * Adds two export actions for sources and the layer that shows running exports. The code that
 * makes the PDF is imported when an action runs.
 */
import { tx } from '@lumivane/core/i18n';
import type { SourceKind } from '@lumivane/core/library';
import { registerView, useAppStore } from '../../frame/app/index.ts';
import { canRead, registerSourceAction } from '../reading/index.ts';
import { ExportProgress } from './ExportProgress.tsx';

const NO_DOCUMENTS: SourceKind[] = ['audio', 'video', 'web', 'inkbook', 'inkcanvas'];

registerSourceAction({
  id: 'export-pdf',
  label: () => tx('导出 PDF…'),
  // A PDF is handed over as its own bytes and needs no exporter; other kinds are printed through
  // one, which the platform may lack.
  when: ({ kind }) =>
    kind === 'pdf' ||
    (canRead(kind) && !NO_DOCUMENTS.includes(kind) && useAppStore.getState().platform?.exporter !== undefined),
  run: async (source) => (await import('./source-pdf.ts')).exportSourcePdf(source.set, source),
});
registerSourceAction({
  id: 'export-pdf-notes',
  label: () => tx('导出带备注的 PDF…'),
  when: ({ path }) => /\.pptx?$/i.test(path) && useAppStore.getState().platform?.exporter !== undefined,
  // Notes that stay in the page make slidePages give up slide-sized pages for A4.
  run: async (source) => (await import('./source-pdf.ts')).exportSourcePdf(source.set, source, { notes: true }),
});
registerView('layer', { id: 'exports', label: () => tx('导出'), component: ExportProgress });
