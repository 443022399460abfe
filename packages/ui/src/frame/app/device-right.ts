import { type DevicePerm, isDevicePerm, permAllows } from '@lumivane/core/device-rights';
import { useSyncExternalStore } from 'react';
import { useAppStore } from './app-store.ts';

/** The phone's connection tells so when the computer's user changes what the device may do. */
const CHANGED = 'lumivane:remote-permission';

function follow(changed: () => void): () => void {
  window.addEventListener(CHANGED, changed);
  return () => window.removeEventListener(CHANGED, changed);
}

/** Whether this page may do what needs a right. A window always may, a phone as far as the computer lets it now. */
export function mayDo(needed: DevicePerm): boolean {
  const { viaRemote } = useAppStore.getState().platform ?? {};
  return !viaRemote || (isDevicePerm(viaRemote.perm) && permAllows(viaRemote.perm, needed));
}

/** Phones may answer the tool cards of outside shells only where the computer's user has switched that on. */
const mayApproveShells = (): boolean =>
  mayDo('approve') && useAppStore.getState().platform?.viaRemote?.approvesShells !== false;

export const useMayApproveShells = (): boolean => useSyncExternalStore(follow, mayApproveShells);

export const useMayDo = (needed: DevicePerm): boolean => useSyncExternalStore(follow, () => mayDo(needed));
