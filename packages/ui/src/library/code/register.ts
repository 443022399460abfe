/*
 * Hands over the converter for `code` sources as a function that imports it.
 */
import { registerConverter } from '../documents/index.ts';

registerConverter(['code'], () => import('./converter.ts'));
