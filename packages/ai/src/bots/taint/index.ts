export {
  callTaint,
  libraryProvenance,
  memoryTaint,
  mergeTaint,
  type RunStart,
  readOutside,
  runTaint,
} from './taint.ts';
