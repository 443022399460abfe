import { useEffect, useState } from 'react';
import { useAppStore } from '../../../frame/app/index.ts';

/** Those of the folders that this computer does not have. Asked again when the window gets the focus. */
export function useMissingFolders(folders: string[]): string[] {
  const agent = useAppStore((app) => app.platform?.agent);
  const [exists, setExists] = useState<Record<string, boolean>>({});
  const asked = folders.join('\0');
  useEffect(() => {
    if (asked === '') return;
    const listening = new AbortController();
    const ask = () =>
      agent?.dirsExist(asked.split('\0')).then((answer) => listening.signal.aborted || setExists(answer), console.warn);
    void ask();
    window.addEventListener('focus', ask, listening);
    return () => listening.abort();
  }, [agent, asked]);
  return folders.filter((folder) => exists[folder] === false);
}
