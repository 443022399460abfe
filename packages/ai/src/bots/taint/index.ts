export { callTaint, libraryProvenance, memoryTaint, mergeTaint, readOutside, runTaint } from './taint.ts';
