import { cleanErrorText, useAppStore } from '../../../frame/app/index.ts';
import type { Platform } from '../../../kit/platform/index.ts';

/** Conversations exist only on a page whose platform has agents. */
export const platform = () => useAppStore.getState().platform as Platform & Required<Pick<Platform, 'agent'>>;

export const toast = (text: string): void => useAppStore.getState().showToast(text);

export const toastError = (error: unknown): void => toast(cleanErrorText(error));
