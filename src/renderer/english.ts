/*
 * Puts the English texts on the global object as `lumivaneEnglish`.
 */
import { english } from '@lumivane/core/english';

Object.assign(globalThis, { lumivaneEnglish: english });
