/*
 * Answers the pages' requests about bookmarks of other browsers, and loads the code that does the
 * work only when one comes.
 */
import { homedir } from 'node:os';
import { handle } from '../channels/index.ts';

const sources = () => import('./sources.ts');
const computer = () => ({ platform: process.platform, home: homedir(), env: process.env });

/** Finds and reads the bookmarks of other browsers; the page parses them. */
export function registerBookmarks(): void {
  handle('bookmarks:sources', async () => {
    const found = await (await sources()).findSources(computer());
    // Leaves out `files`: the page gets no paths, only an id to ask with.
    return found.map(({ id, label, kind }) => ({ id, label, kind }));
  });
  handle('bookmarks:read', async (_, id) => (await sources()).readSource(computer(), id));
  handle('bookmarks:privacy', async () => (await sources()).openPrivacySettings());
}
