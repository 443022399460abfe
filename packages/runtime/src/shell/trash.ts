import trash from 'trash';

/** Moves a file or folder to the system's trash; rejects when it can't. */
export const moveToTrash = (path: string): Promise<void> => trash(path, { glob: false });
