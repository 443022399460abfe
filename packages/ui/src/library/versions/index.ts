import './versions.css';

export { ConflictCopies, CopiesNotice } from './ConflictCopies.tsx';
export { RemovedBySync } from './RemovedBySync.tsx';
export { formatMoment, nameOfFile } from './texts.ts';
