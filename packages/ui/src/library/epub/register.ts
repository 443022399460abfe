/*
 * Registers epub with a function that imports the converter when called.
 */
import { registerConverter } from '../documents/index.ts';

registerConverter(['epub'], () => import('./convert.ts'));
