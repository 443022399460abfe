import type { AppEvents, FolderName } from '../types.ts';

const later = (): never => {
  throw new Error('Not built yet.');
};

export const getFolder = (_name: FolderName): string => later();
export const setFolder = (_name: 'userData' | 'downloads', _path: string): void => later();
export const systemLocales = (): string[] => later();
export const isPackaged = (): boolean => later();
export const setAppName = (_name: string): void => later();
export const onApp = <K extends keyof AppEvents>(_event: K, _listener: (...args: AppEvents[K]) => void): (() => void) =>
  later();
export const quit = (): void => later();
export const exitNow = (_code: number): void => later();
export const relaunch = (): void => later();
export const takeInstanceLock = (_data?: unknown): Promise<boolean> => later();
export const loginItem = (): boolean => later();
export const setLoginItem = (_on: boolean, _args?: string[]): void => later();
