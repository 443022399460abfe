const later = (): never => {
  throw new Error('Not built yet.');
};

export const openOutside = (_address: string): Promise<void> => later();
/** Opens a file with its usual program; gives the error's text, or an empty text. */
export const openPath = (_path: string): Promise<string> => later();
export const showInFolder = (_path: string): void => later();
export const moveToTrash = (_path: string): Promise<void> => later();
