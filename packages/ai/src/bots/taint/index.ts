export { callTaint, libraryProvenance, memoryTaint, mergeTaint, readOutside, runTaint, type Source } from './taint.ts';
