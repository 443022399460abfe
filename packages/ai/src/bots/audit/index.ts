export { chainLine, parseLine, verifyLines } from './audit.ts';
