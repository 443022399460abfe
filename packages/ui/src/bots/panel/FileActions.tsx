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
import { askBots } from '../store/index.ts';
import { closePanel } from './panel-state.ts';

/** At most what one answer of a bot's computer holds. */
const PART = 4_000_000;

interface Part {
  bytes: Uint8Array<ArrayBuffer>;
  size: number;
}

/** A file of the bot's, part by part. */
async function wholeFile(botId: BotId, path: string): Promise<Uint8Array> {
  const parts: Part[] = [];
  let offset = 0;
  do {
    const part = (await askBots('files.read', { botId, path, raw: { offset, length: PART } })) as Part;
    const isSame = part.size === (parts[0]?.size ?? part.size) && (part.bytes.length > 0 || part.size === 0);
    if (!isSame) throw new Error(tx('文件正在改动，过一会儿再试'));
    parts.push(part);
    offset += part.bytes.length;
  } while (offset < parts[0]!.size);
  return new Blob(parts.map(({ bytes }) => bytes)).bytes();
}

/** Where in the library a bot's files were put, by bot and path. */
const useTaken = create<Record<string, { set: string; source: string }>>(() => ({}));

/** What can be done with a file that a bot has made: keep it elsewhere, or read it with the library's own readers. */
export function FileActions({ botId, path, name }: { botId: BotId; path: string; name: string }) {
  const [adding, setAdding] = useState(false);
  const key = `${botId}/${path}`;
  const taken = useTaken((all) => all[key]);
  const vault = useAppStore((app) => app.vault);
  const mayAdd = useMayDo('operate');
  const isThere = vault?.sets.get(taken?.set ?? '')?.sources.some((source) => source.path === taken?.source);
  async function add(set: string): Promise<void> {
    const data = await wholeFile(botId, path);
    const { path: source } = await importSourceFile(set, { name, data, fromAgent: true });
    useTaken.setState({ [key]: { set, source } });
  }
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
        onClick={() => void exporting(async () => saveBytes(name, await wholeFile(botId, path)))}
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
