// A phone ends pages that it doesn't show, and answers that wait for its line would go with them.
import { isRecord, parseJson } from '@lumivane/core/formats';
import type { Vault } from '@lumivane/core/library';
import type { PracticeEvent, SetPractice } from '@lumivane/core/practice';
import { useAppStore, useLibraryFolder } from '../../frame/app/index.ts';
import { lockOfThisPage, openPages } from '../../kit/platform/index.ts';

const PREFIX = 'kq:unwritten-practice:';

interface Unwritten {
  library: string;
  set: string;
  events: PracticeEvent[];
  /** The lock of the page that has yet to save them. */
  page: string;
}

/** Keeps in a phone's storage what the set's log has yet to take. */
export function keepEvents({ set, unsaved: events }: SetPractice): void {
  if (!useAppStore.getState().platform?.viaRemote) return;
  const page = lockOfThisPage();
  const name = `${PREFIX}${page} ${set}`;
  const kept: Unwritten = { library: useLibraryFolder.getState().path, set, events, page };
  try {
    if (events.length > 0) localStorage.setItem(name, JSON.stringify(kept));
    else localStorage.removeItem(name);
  } catch {
    // Without room for them, the earlier ones stay.
  }
}

/** Writes what earlier pages could not hand over. The log takes no event twice. */
export async function restoreEvents(vault: Vault, practiceOf: (set: string) => SetPractice): Promise<void> {
  const library = useLibraryFolder.getState().path;
  const open = await openPages();
  for (const name of Object.keys(localStorage)) {
    const kept = name.startsWith(PREFIX) && parseJson(localStorage.getItem(name) ?? '');
    if (!isRecord(kept)) continue;
    const { set, events, page, library: home } = kept as unknown as Unwritten;
    if (home !== library || page === lockOfThisPage() || open.has(page) || !vault.sets.has(set)) continue;
    const practice = practiceOf(set);
    for (const event of events) practice.record(event);
    await practice.save();
    localStorage.removeItem(name);
  }
}
