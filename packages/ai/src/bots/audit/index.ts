export { chainLine, parseLine, verifyLines } from './audit.ts';
export { callSubject } from './subject.ts';
