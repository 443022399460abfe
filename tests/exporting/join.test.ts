/*
 * Builds small PDFs, joins them and reads the result back, using a different width for each page
 * as its mark, so a lost, repeated or misplaced page shows.
 */
import { PDFDocument } from '@cantoo/pdf-lib';
import { expect, it } from 'vitest';
import { joinPdfs } from '../../packages/ui/src/library/exporting/join-pdfs.ts';

it('joins the pages of PDFs in their order', async () => {
  const pdf = async (...widths: number[]) => {
    const made = await PDFDocument.create();
    for (const width of widths) made.addPage([width, 50]);
    return made.save();
  };
  const joined = await PDFDocument.load(await joinPdfs([await pdf(10, 20), await pdf(30)]));
  expect(joined.getPages().map((page) => page.getWidth())).toEqual([10, 20, 30]);
});
