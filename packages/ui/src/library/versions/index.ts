import './versions.css';

export { ConflictCopies, CopiesNotice } from './ConflictCopies.tsx';
export { RemovedBySync } from './RemovedBySync.tsx';
export { formatMoment, nameOfFile, nameOfSet } from './texts.ts';
