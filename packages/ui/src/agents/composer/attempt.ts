import { cleanErrorText, useAppStore } from '../../frame/app/index.ts';

/** Runs what the user asked for and shows its failure as a toast. Tells whether it went well. */
export async function attempt(action: () => unknown): Promise<boolean> {
  try {
    await action();
    return true;
  } catch (error) {
    useAppStore.getState().showToast(cleanErrorText(error));
    return false;
  }
}
