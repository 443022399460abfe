/*
 * Has a workbook read in a module worker and turns the tables that come back into a document shown
 * as a grid.
 */
import '../office.css';
import { docFromParts, type SourceDoc } from '../../documents/index.ts';
import { askWorker } from '../worker-calls.ts';
import { sheetsToParts } from './parts.ts';
import type { Sheet } from './table.ts';

export async function convert(bytes: Uint8Array, name: string): Promise<SourceDoc> {
  const worker = new Worker(new URL('./sheets.worker.ts', import.meta.url), { type: 'module' });
  const { parts, toc } = sheetsToParts(await askWorker<Sheet[]>(worker, { bytes, name }));
  // `toc` follows the spread, so the contents made from the sheets win over any from
  // `docFromParts`.
  return { ...docFromParts(parts, [], true), toc, layout: 'grid' };
}
