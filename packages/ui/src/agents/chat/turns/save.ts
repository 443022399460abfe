import { stripWidgetMarkers } from '@lumivane/ai/widgets';
import { isChangingLibrary, keepSaving, noteUnsaved, useAppStore } from '../../../frame/app/index.ts';
import { deriveTitle, joinParagraphs, liveTurn, patchSession, platform, sessionOf } from '../state/index.ts';
import { latestOf, refused, tellAndAsk } from './follow.ts';
import { fileHooks, runHooks } from './hooks.ts';

// The main process saves by itself what it hears. A page asks for it to know that it has happened, or why it has not.

/** No save writes these again. */
export const deletedKeys = new Set<string>();

async function write(key: string): Promise<boolean> {
  const { vault } = useAppStore.getState();
  function maySave(): boolean {
    const { loaded, messages, created } = sessionOf(key);
    const isHere = vault !== null && useAppStore.getState().vault === vault && !isChangingLibrary();
    // A conversation that was rewound to its start must replace its file too.
    return isHere && loaded && !deletedKeys.has(key) && (messages.length > 0 || created !== undefined);
  }
  if (!maySave()) return false;
  const session = sessionOf(key);
  if (!session.title) patchSession(key, { title: deriveTitle(session) || undefined });
  const written = await tellAndAsk(key, async () => maySave() && platform().agent.sync.save(key, latestOf(key)));
  if (typeof written === 'string') {
    await refused(key, written);
    return write(key);
  }
  if (written) void runHooks(fileHooks, { key, kind: 'saved' });
  return written;
}

/** Tells whether the file was written. After a failure the window says so, and keeps trying. */
export async function saveChat(key: string): Promise<boolean> {
  let written = false;
  const words = {
    async save() {
      written = await write(key);
    },
    text: () => joinParagraphs(...sessionOf(key).messages.map(({ text }) => stripWidgetMarkers(text))),
    growing: true,
  };
  await keepSaving(key, words);
  // The window has the rest of the answer saved before it closes.
  if (written && liveTurn(key)) noteUnsaved(key, words);
  return written;
}
