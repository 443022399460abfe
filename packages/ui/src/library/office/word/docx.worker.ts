/*
 * Runs the Word conversion in a worker, away from the window's thread.
 */
import { answerWith } from '../worker-calls.ts';
import { docxToHtml } from './docx.ts';

answerWith(docxToHtml);
