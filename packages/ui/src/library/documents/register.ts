/*
 * Ties three kinds of sources to converters that are imported only when needed.
 */
import { registerConverter } from './register-converter.ts';

registerConverter(['md'], () => import('./converters/markdown.ts'));
registerConverter(['html'], () => import('./converters/html.ts'));
registerConverter(['text'], () => import('./converters/plain-text.ts'));
