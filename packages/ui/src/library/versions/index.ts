import './versions.css';

export { ConflictCopies, CopiesNotice } from './ConflictCopies.tsx';
export { RemovedBySync } from './RemovedBySync.tsx';
