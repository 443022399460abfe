import type { Api } from '@lumivane/core/capabilities';
import { cleanErrorText } from '../../../frame/app/index.ts';

/** The entry of the hidden window that reads documents for the index. Every job is answered once. */
export function startPdfService(bridge: Pick<Api, 'fs' | 'semantic'>): void {
  const { onPdfJob, pdfDone } = bridge.semantic;
  onPdfJob(async (id, job) => {
    const result = await import('./jobs.ts')
      .then(({ perform }) => perform(bridge, job))
      .then(
        (fields) => ({ ...fields, ok: true }),
        (error) => ({ ok: false, error: cleanErrorText(error) }),
      );
    await pdfDone(id, result);
  });
  void pdfDone(0, { ok: true });
}
