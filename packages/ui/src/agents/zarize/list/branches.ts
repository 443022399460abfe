import { useEffect, useState } from 'react';
import { useAppStore } from '../../../frame/app/index.ts';

/** The Git branch of each folder that has one. Asked again when the window gets the focus. */
export function useBranches(folders: string[]): Record<string, string | null> {
  const agent = useAppStore((app) => app.platform?.agent);
  const [branches, setBranches] = useState<Record<string, string | null>>({});
  const asked = folders.join('\0');
  useEffect(() => {
    if (asked === '') return;
    const listening = new AbortController();
    const ask = (fresh: boolean) =>
      agent
        ?.branches(asked.split('\0'), fresh)
        .then((answer) => listening.signal.aborted || setBranches(answer), console.warn);
    void ask(false);
    window.addEventListener('focus', () => void ask(true), listening);
    return () => listening.abort();
  }, [agent, asked]);
  return branches;
}
