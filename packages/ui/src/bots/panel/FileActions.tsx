/*
 * Offers to save a bot's file elsewhere and, for kinds the library can read, to import it there
 * and open it in the reader. An import is remembered by bot and path in memory, which turns the
 * add button into an open button. Importing and saving both fetch the whole file at that moment
 * instead of relying on a preview.
 */
import type { BotId } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { BookOpen, BookPlus, Download } from 'lucide-react';
import { useState } from 'react';
import { create } from 'zustand';
import { AddToSetDialog } from '../../browser/add-to-set/index.ts';
import { exporting, saveBytes, switchMode, useAppStore, useMayDo } from '../../frame/app/index.ts';
import { IconButton } from '../../kit/controls/index.ts';
import { importSourceFile } from '../../library/cards/index.ts';
import { isReadable } from '../../library/sources/index.ts';
import { wholeFile } from '../store/index.ts';
import { closePanel } from './panel-state.ts';

/** Where in the library a bot's files were put, by bot and path. */
const useTaken = create<Record<string, { set: string; source: string }>>(() => ({}));

/** What can be done with a file that a bot has made: keep it elsewhere, or read it with the library's own readers. */
export function FileActions({ botId, path, name }: { botId: BotId; path: string; name: string }) {
  const [adding, setAdding] = useState(false);
  const key = `${botId}/${path}`;
  const taken = useTaken((all) => all[key]);
  const vault = useAppStore((app) => app.vault);
  const mayAdd = useMayDo('operate');
  // Looked up in the vault and not just remembered, so the add button returns once the source is
  // gone from its set.
  const isThere = vault?.sets.get(taken?.set ?? '')?.sources.some((source) => source.path === taken?.source);
  async function add(set: string): Promise<void> {
    const { bytes: data } = await wholeFile(botId, path);
    const { path: source } = await importSourceFile(set, { name, data, fromAgent: true });
    // Written after the import has gone through, so a failed one leaves nothing remembered. Files
    // taken earlier keep their keys, as the store merges this one in.
    useTaken.setState({ [key]: { set, source } });
  }
  // Its button is drawn only while the source is there, so taken is set by now. The panel closes
  // because it would lie over the reader, and the set is opened before the source within it.
  function read(): void {
    closePanel();
    switchMode('reading');
    const { openSet, openSource } = useAppStore.getState();
    openSet(taken!.set);
    openSource(taken!.source);
  }
  return (
    <span className="bot-file-actions">
      {isThere && (
        <IconButton label={tx('在阅读器里打开')} onClick={read}>
          <BookOpen size={16} aria-hidden />
        </IconButton>
      )}
      {!isThere && mayAdd && vault && isReadable(name) && (
        <IconButton label={tx('放进书库，在阅读器里看')} onClick={() => setAdding(true)}>
          <BookPlus size={16} aria-hidden />
        </IconButton>
      )}
      <IconButton
        label={tx('另存为…')}
        onClick={() => void exporting(async () => saveBytes(name, (await wholeFile(botId, path)).bytes))}
      >
        <Download size={16} aria-hidden />
      </IconButton>
      {adding && (
        <AddToSetDialog add={add} onClose={() => setAdding(false)}>
          <span className="web-plain">{name}</span>
        </AddToSetDialog>
      )}
    </span>
  );
}
