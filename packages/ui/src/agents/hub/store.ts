import type { CatalogShell, KvLogin, ShellInfo } from '@lumivane/core/channels';
import { create } from 'zustand';
import { cleanErrorText, useAppStore } from '../../frame/app/index.ts';

interface HubState {
  catalog: CatalogShell[];
  /** Empty until the first detection has answered. */
  shells: ShellInfo[];
  logins: KvLogin[];
  detecting: boolean;
  /** Counts the detections that have answered. What was asked of a shell before the last one may be out of date. */
  detections: number;
  error?: string;
}

export const useHub = create<HubState>(() => ({
  catalog: [],
  shells: [],
  logins: [],
  detecting: false,
  detections: 0,
}));

export const corvash = () => useAppStore.getState().platform!.agent!.corvash;

let lastAsked = 0;

/** Reads the shells' states, and then who is signed in. Without `refresh`, what the main process knows is enough. */
export async function detectShells(refresh = false, { quietly = false } = {}): Promise<void> {
  const asked = ++lastAsked;
  const show = (changes: Partial<HubState>) => asked === lastAsked && useHub.setState(changes);
  show({ detecting: !quietly, error: undefined });
  try {
    if (useHub.getState().catalog.length === 0) useHub.setState({ catalog: await corvash().catalog() });
    const shells = await corvash().detect(refresh);
    show({ shells, detecting: false, detections: useHub.getState().detections + 1 });
    show({ logins: await corvash().login() });
  } catch (error) {
    show({ detecting: false, error: cleanErrorText(error) });
  }
}
