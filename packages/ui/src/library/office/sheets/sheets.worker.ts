/*
 * Answers requests with `readSheets` and lists the buffer of every table for the transfer to the
 * page.
 */
import { answerWith } from '../worker-calls.ts';
import { readSheets } from './workbook.ts';

answerWith(readSheets, (sheets) => sheets.flatMap(({ tables }) => tables.map(({ html }) => html.buffer)));
