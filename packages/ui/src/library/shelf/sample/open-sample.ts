/*
 * Adds the sample to the open library and shows it; with no library nothing happens, and a failure
 * becomes a toast instead of reaching the caller.
 */
import { cleanErrorText, useAppStore } from '../../../frame/app/index.ts';

/** Makes the sample set and opens it. */
export async function openSample(): Promise<void> {
  const { vault, showToast } = useAppStore.getState();
  if (!vault) return;
  try {
    const { addSample } = await import('./add-sample.ts');
    const { id } = await addSample(vault);
    useAppStore.getState().openSet(id);
  } catch (error) {
    showToast(cleanErrorText(error));
  }
}
