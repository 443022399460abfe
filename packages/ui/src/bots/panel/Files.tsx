/*
 * Lists what a bot has handed over and what lies in its work folder, and previews one file at a
 * time. Choosing a file writes it to the shared panel state, which swaps the lists for the
 * preview; going back clears it. Folders are fetched one level at a time as they are unfolded. A
 * preview reads a limited number of bytes and shows them as a picture, a locked page or plain
 * text, by the file's type, its name and what the bytes decode to.
 */
import type { BotListEntry } from '@lumivane/core/bots';
import { decimalText, langTag, tx } from '@lumivane/core/i18n';
import { decodeText } from '@lumivane/core/text';
import { ArrowLeft, ChevronRight, FileText, Folder, FolderOpen, Globe } from 'lucide-react';
import { useEffect, useState } from 'react';
import { create } from 'zustand';
import { lockedPage, Spinner } from '../../agents/thread/index.ts';
import { IconButton } from '../../kit/controls/index.ts';
import { askBots, useBotsStore } from '../store/index.ts';
import { FileActions } from './FileActions.tsx';
import { openPanel, type PanelState } from './panel-state.ts';

type Chosen = NonNullable<PanelState['file']>;
type Entry = Awaited<ReturnType<typeof askBots<'files.list'>>>[number];

/** So that the page can ask nobody anything. */
const LOCKED = "default-src 'none'; style-src 'unsafe-inline'; img-src data:; font-src data:; form-action 'none'";
/**
 * Serves both as the length asked for and as the bound for text: a file that fills it may have
 * been cut off.
 */
const PREVIEW_MAX = 4_000_000;
const PICTURE = /\.(png|jpe?g|gif|webp|bmp|avif|svg)$/i;
const PAGE = /\.html?$/i;

/**
 * Kept outside the components, so that the tree is unfolded as before when the user returns from a
 * preview that had replaced it.
 */
const useOpenFolders = create<Record<string, boolean>>(() => ({}));
const nameOf = (path: string) => path.slice(path.lastIndexOf('/') + 1);
/**
 * Whether a file from the tree is a page can be told by its name alone; cards state it themselves
 * and skip this helper.
 */
const choose = (path: string) => openPanel('files', { path, page: PAGE.test(path) });

/**
 * Counts in thousands, not in 1024s: 999 stays in bytes and 45,300 becomes 45 KB. A missing size
 * reads as 0 B.
 */
export function fileSize(bytes = 0): string {
  if (bytes < 1000) return `${bytes} B`;
  return bytes < 1_000_000
    ? `${(bytes / 1000).toFixed(0)} KB`
    : `${decimalText(bytes / 1_000_000, 1, { exact: true })} MB`;
}

/**
 * Draws one folder and, for each unfolded one inside, itself again a level deeper. Folding
 * unmounts the inner tree, so unfolding asks for its contents anew.
 */
function FolderTree({ botId, path, depth }: { botId: string; path: string; depth: number }) {
  const [entries, setEntries] = useState<Entry[]>();
  const open = useOpenFolders();
  useEffect(() => {
    // An answer that comes after the folder has changed or been folded is dropped, as it would
    // fill the wrong list. A failed listing counts as an empty one.
    let gone = false;
    const show = (found: Entry[]) => gone || setEntries(found);
    askBots('files.list', { botId, path: path || '.' }).then(show, () => show([]));
    return () => {
      gone = true;
    };
  }, [botId, path]);
  // Waiting and emptiness are told at the top level alone; deeper folders stay blank, so the tree
  // does not flicker with notes.
  if (!entries) return depth === 0 ? <Spinner /> : null;
  if (entries.length === 0) return depth === 0 ? <p className="note">{tx('空文件夹')}</p> : null;
  const compare = new Intl.Collator(langTag(), { numeric: true }).compare;
  // Folders come first, then names with their digits compared as numbers, so part2 stands before
  // part10.
  const sorted = entries.toSorted((a, b) => Number(b.dir) - Number(a.dir) || compare(a.name, b.name));
  return sorted.map(({ name, dir, size }) => {
    const place = path ? `${path}/${name}` : name;
    // The bot's id is part of the key because bots share this store and may have folders of the
    // same name.
    const key = `${botId}/${place}`;
    const Mark = dir ? (open[key] ? FolderOpen : Folder) : PAGE.test(name) ? Globe : FileText;
    // Each level indents by 14 pixels from a base of 10, so depth 2 starts at 38.
    return (
      <div key={name}>
        <button
          type="button"
          className="vibe-row-open"
          style={{ paddingInlineStart: 10 + 14 * depth }}
          title={dir ? undefined : fileSize(size)}
          aria-expanded={dir ? open[key] === true : undefined}
          onClick={() => (dir ? useOpenFolders.setState({ [key]: !open[key] }) : choose(place))}
        >
          {dir ? (
            <ChevronRight size={13} style={{ rotate: open[key] ? '90deg' : undefined }} />
          ) : (
            <i className="bot-gap" />
          )}
          <Mark size={14} aria-hidden />
          <span className="vibe-row-title">{name}</span>
        </button>
        {dir && open[key] && <FolderTree botId={botId} path={place} depth={depth + 1} />}
      </div>
    );
  });
}

/** A path as the bot's computer writes it: without the work folder for one that names its own place. */
const fullPath = (root: string, path: string) => (/^([\\/]|[a-z]:)/i.test(path) || !root ? path : `${root}/${path}`);

/** The files that cards of the loaded chats hand over, the latest first. */
function Outputs({ botId, root }: { botId: string; root: string }) {
  const views = useBotsStore((bots) => bots.views);
  const chats = useBotsStore((bots) => bots.chats);
  // Keyed by path, so a file handed over more than once gets one row, taken from the first card
  // met. Pages that a later one has superseded are left out.
  const found = new Map<string, { at: number; page: boolean; name: string }>();
  for (const [chatId, { messages }] of Object.entries(views)) {
    if (chats[chatId]?.botId !== botId) continue;
    for (const message of messages)
      for (const card of (message.role === 'assistant' && message.cards) || [])
        if ((card.kind === 'file' || (card.kind === 'page' && !card.supersededBy)) && !found.has(card.path)) {
          const page = card.kind === 'page';
          // A page goes by its title if it has one, other files by the last part of their path.
          found.set(card.path, { at: message.at, page, name: (page && card.title) || nameOf(card.path) });
        }
  }
  if (found.size === 0) return null;
  return (
    <section className="bot-block">
      <header>
        <h3>{tx('交出来的')}</h3>
      </header>
      {[...found]
        .sort(([, a], [, b]) => b.at - a.at)
        .map(([path, { page, name }]) => (
          <button
            key={path}
            type="button"
            className="vibe-row-open"
            title={fullPath(root, path)}
            onClick={() => openPanel('files', { path, page })}
          >
            {page ? <Globe size={14} aria-hidden /> : <FileText size={14} aria-hidden />}
            <span className="vibe-row-title">{name}</span>
          </button>
        ))}
    </section>
  );
}

interface ReadAnswer {
  bytes: Uint8Array;
  mime: string;
}

function textIn({ bytes }: ReadAnswer): string | undefined {
  // At the limit the text may be incomplete, so it is not decoded and the file counts as one
  // without a preview.
  const decoded = bytes.length < PREVIEW_MAX ? decodeText(bytes) : undefined;
  // NUL and replacement characters in the first 4000 are the sign of binary data. Up to 8 are
  // tolerated, so a few damaged letters do not cost the preview; the ninth does.
  const strange = decoded?.slice(0, 4000).match(/[\u0000\uFFFD]/g)?.length ?? 0;
  return strange > 8 ? undefined : decoded;
}

function PreviewBody({ file: { path, page }, answer }: { file: Chosen; answer: ReadAnswer }) {
  const [url, setUrl] = useState<string>();
  const { bytes, mime } = answer;
  // The name decides too, for answers whose type says nothing of a picture.
  const isPicture = mime.startsWith('image/') || PICTURE.test(path);
  useEffect(() => {
    if (!isPicture) return;
    // An object URL holds on to its bytes until it is revoked, so the cleanup does that when the
    // file changes or the preview closes.
    const made = URL.createObjectURL(new Blob([bytes as BlobPart], { type: mime || 'image/png' }));
    setUrl(made);
    return () => URL.revokeObjectURL(made);
  }, [isPicture, bytes, mime]);
  if (isPicture) return <img className="bot-preview" src={url} alt={nameOf(path)} />;
  const text = textIn(answer);
  if (text === undefined) return <p className="note">{tx('这种文件预览不了')}</p>;
  // The flag covers pages whose path has no such ending. The empty sandbox attribute forbids
  // scripts and forms, and the policy put into the page admits just inline styles and embedded
  // images and fonts.
  if (page || PAGE.test(path) || mime === 'text/html')
    return (
      <iframe
        className="bot-preview page"
        title={nameOf(path)}
        sandbox=""
        referrerPolicy="no-referrer"
        srcDoc={lockedPage(text, LOCKED)}
      />
    );
  return <pre className="bot-preview">{text}</pre>;
}

function FilePreview({ botId, root, file }: { botId: string; root: string; file: Chosen }) {
  // Undefined while loading, null after a failure, otherwise the bytes and their type.
  const [answer, setAnswer] = useState<ReadAnswer | null>();
  useEffect(() => {
    let gone = false;
    // Clears the former file first, so that its contents do not stand under the new name while the
    // answer is on its way.
    setAnswer(undefined);
    askBots('files.read', { botId, path: file.path, raw: { offset: 0, length: PREVIEW_MAX } }).then(
      (read) => gone || setAnswer(read as ReadAnswer),
      () => gone || setAnswer(null),
    );
    return () => {
      gone = true;
    };
  }, [botId, file.path]);
  // With the root /work, out/a.txt becomes /work/out/a.txt and the bar shows /work/out beside the
  // name. A path that starts with a slash or a drive letter stays as it is.
  const place = fullPath(root, file.path);
  const name = nameOf(file.path);
  return (
    <>
      <header className="bot-preview-bar" title={place}>
        <IconButton label={tx('文件列表')} onClick={() => openPanel('files')}>
          <ArrowLeft size={16} aria-hidden />
        </IconButton>
        <b>{name}</b>
        <small>{place.replace(/[\\/]?[^\\/]*$/, '')}</small>
        {answer && <FileActions botId={botId} path={file.path} name={name} />}
      </header>
      {answer === undefined && <Spinner />}
      {answer === null && <p className="note">{tx('读不出这个文件')}</p>}
      {answer && <PreviewBody file={file} answer={answer} />}
    </>
  );
}

export function FilesTab({ entry, file }: { entry: BotListEntry; file: PanelState['file'] }) {
  const { bot, config } = entry;
  const [open, setOpen] = useState(true);
  const root = config?.workspace ?? '';
  // Comes after the hooks, which have to run in the same order on each render, with or without a
  // chosen file.
  if (file) return <FilePreview botId={bot.id} root={root} file={file} />;
  return (
    <>
      <Outputs botId={bot.id} root={root} />
      <section className="bot-block">
        <header>
          <button type="button" className="vp-title" aria-expanded={open} onClick={() => setOpen(!open)}>
            <ChevronRight size={14} aria-hidden style={{ rotate: open ? '90deg' : undefined }} />
            {tx('工作文件夹')}
          </button>
        </header>
        {open && <FolderTree botId={bot.id} path="" depth={0} />}
      </section>
    </>
  );
}
