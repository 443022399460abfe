import { useEffect, useState } from 'react';
import { useAppStore } from '../../../frame/app/index.ts';
import type { Platform } from '../../../kit/platform/index.ts';

type Agent = NonNullable<Platform['agent']>;
type Ask<Fact> = (agent: Agent, folders: string[], again: boolean) => Promise<Record<string, Fact>>;

/** What is known of each folder. Asked again when the window gets the focus. */
function useFolderFacts<Fact>(folders: string[], ask: Ask<Fact>): Record<string, Fact> {
  const agent = useAppStore((app) => app.platform?.agent);
  const [facts, setFacts] = useState<Record<string, Fact>>({});
  const asked = folders.join('\0');
  useEffect(() => {
    if (!agent || asked === '') return;
    const listening = new AbortController();
    const request = (again: boolean) =>
      ask(agent, asked.split('\0'), again).then((answer) => listening.signal.aborted || setFacts(answer), console.warn);
    void request(false);
    window.addEventListener('focus', () => void request(true), listening);
    return () => listening.abort();
  }, [agent, asked, ask]);
  return facts;
}

const askExistence: Ask<boolean> = (agent, folders) => agent.dirsExist(folders);
const askBranches: Ask<string | null> = (agent, folders, again) => agent.branches(folders, again);

/** Those of the folders that this computer does not have. */
export function useMissingFolders(folders: string[]): string[] {
  const exists = useFolderFacts(folders, askExistence);
  return folders.filter((folder) => exists[folder] === false);
}

/** The Git branch of each folder that has one. */
export const useBranches = (folders: string[]): Record<string, string | null> => useFolderFacts(folders, askBranches);
