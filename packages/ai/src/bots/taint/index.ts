export { callTaint, libraryProvenance, mergeTaint, type RunStart, readOutside, runTaint } from './taint.ts';
