/*
 * Ties kinds of files to converters, each imported only once its function is called.
 */
import { registerConverter } from '../documents/index.ts';

registerConverter(['docx'], () => import('./word/convert.ts'));
registerConverter(['sheet'], () => import('./sheets/convert.ts'));
