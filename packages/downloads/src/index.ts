// Large files that are downloaded over connections that may break at any time.
export { Damaged, HttpFailure, isFull, isOfDisk, reasonOf, Silence, SourceChanged, WrongSize } from './errors.ts';
export { fetchVerified, type Wanted } from './fetch-verified.ts';
export { digestOf, discardPart, moveIntoPlace, partOf, sizeOf } from './files.ts';
export { paceOf } from './pace.ts';
export { fetchOverProxy } from './proxy.ts';
export { readUpTo, TooLarge } from './read-up-to.ts';
export { isSigned } from './signature.ts';
