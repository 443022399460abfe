/*
 * Gives the project code its way to the platform's agent, and tells components whether git is
 * installed.
 */
import type { GitInfo } from '@lumivane/core/channels';
import { useEffect, useState } from 'react';
import { useAppStore } from '../../../frame/app/index.ts';

/**
 * Throws where the platform or its agent is absent, so call it just where both exist.
 */
export const agent = () => useAppStore.getState().platform!.agent!;

/** Asked anew whenever the user returns to the window, perhaps from installing git. */
export function useGitInfo(): GitInfo | undefined {
  const [info, setInfo] = useState<GitInfo>();
  useEffect(() => {
    // One signal takes off both listeners on unmount.
    const listening = new AbortController();
    const ask = () => agent().gitInfo(true).then(setInfo, console.warn);
    void ask();
    window.addEventListener('focus', ask, listening);
    // Asks when the page becomes visible, not when it hides.
    document.addEventListener('visibilitychange', () => document.hidden || ask(), listening);
    return () => listening.abort();
  }, []);
  return info;
}
