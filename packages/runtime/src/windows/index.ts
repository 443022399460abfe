import type { AppWindow, WindowOptions } from '../types.ts';

const later = (): never => {
  throw new Error('Not built yet.');
};

export const openWindow = (_options: WindowOptions): AppWindow => later();
export const allWindows = (): AppWindow[] => later();
export const windowOfPage = (_page: number): AppWindow | null => later();
export const focusedWindow = (): AppWindow | null => later();
export const replaceWindowList = (_list: {
  all?: (own: () => AppWindow[]) => AppWindow[];
  ofPage?: (page: number, own: (page: number) => AppWindow | null) => AppWindow | null;
}): void => later();
export const setThemeSource = (_source: 'system' | 'light' | 'dark'): void => later();
export const isDark = (): boolean => later();
