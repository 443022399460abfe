import type { AppWindow, MessageDialog, OpenDialog, SaveDialog } from '../types.ts';

const later = (): never => {
  throw new Error('Not built yet.');
};

export const showOpenDialog = (_window: AppWindow | null, _options: OpenDialog): Promise<string[]> => later();
export const showSaveDialog = (_window: AppWindow | null, _options: SaveDialog): Promise<string | null> => later();
export const showMessage = (_window: AppWindow | null, _options: MessageDialog): Promise<number> => later();
