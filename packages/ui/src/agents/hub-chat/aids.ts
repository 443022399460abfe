// What makes the composer of a hub conversation work like a command line.
import type { CmdEntry } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { type KeyboardEvent, useRef } from 'react';
import { isComposing } from '../../kit/controls/index.ts';
import { sessionOf } from '../chat/index.ts';
import type { SlashItem } from '../chat-places/index.ts';
import { draftOf, setDraftText, slashWord } from '../composer/index.ts';
import { corvash } from '../hub/index.ts';
import { useAnswer } from '../thread/index.ts';

const MOST_COMMANDS = 30;
const CACHE_MS = 30_000;

interface HistoryState {
  key: string;
  text: string;
  /** -1 while no entry shows. */
  idx: number;
  /** The latest first. */
  hist: string[];
  /** The entry that was last put into the composer. */
  shown: string;
  mods: boolean;
}

/** The text and the entry that a key leads to; null where the key keeps its usual effect. */
export function composerHistoryStep({ key, text, idx, hist, shown, mods }: HistoryState) {
  if (mods || hist.length === 0) return null;
  const from = idx >= 0 && text === shown ? idx : -1;
  if (key === 'ArrowUp' ? from < 0 && text !== '' : key !== 'ArrowDown' || from < 0) return null;
  const to = key === 'ArrowUp' ? Math.min(hist.length - 1, from + 1) : from - 1;
  return { idx: to, text: hist[to] ?? '' };
}

/** Gives the composer's key handler, with which the arrows walk through the conversation's earlier messages. */
export function useComposerHistory(k: string): (event: KeyboardEvent, menuOpen: boolean) => void {
  const place = useRef({ idx: -1, text: '' });
  return (event, menuOpen) => {
    const { key, shiftKey, altKey, metaKey, ctrlKey } = event;
    if (menuOpen || isComposing(event)) return;
    if (key.length === 1 || key === 'Backspace') place.current.idx = -1;
    if (!key.startsWith('Arrow')) return;
    const typed = sessionOf(k).messages.filter(({ role, auto, text }) => role === 'user' && !auto && text);
    const step = composerHistoryStep({
      ...{ key, text: draftOf(k).text, idx: place.current.idx, shown: place.current.text },
      hist: typed.map(({ text }) => text).reverse(),
      mods: shiftKey || altKey || metaKey || ctrlKey,
    });
    if (!step) return;
    event.preventDefault();
    place.current = step;
    setDraftText(k, step.text);
  };
}

export function rankHubCommands(commands: readonly CmdEntry[], query: string): SlashItem[] {
  const wanted = query.toLowerCase();
  const sources = { project: tx('项目'), user: tx('个人'), system: tx('内置') };
  const rankOf = ({ name, desc }: CmdEntry) =>
    [
      name.toLowerCase().startsWith(wanted),
      name.toLowerCase().includes(wanted),
      desc.toLowerCase().includes(wanted),
    ].indexOf(true);
  return commands
    .filter((command) => rankOf(command) >= 0)
    .sort((a, b) => rankOf(a) - rankOf(b) || a.name.localeCompare(b.name))
    .slice(0, MOST_COMMANDS)
    .map(({ name, desc, hint = '', kind, src }) => {
      const isOurs = name === 'goal' && src === 'system' && kind === 'cmd';
      const words = isOurs ? `${hint && tx(hint)} ${tx(desc)}` : `${hint} ${desc}`;
      return { name, desc: words.trim(), kind: kind === 'cmd' ? 'command' : 'skill', src: src && sources[src] };
    });
}

const hubCommandCache = new Map<string, { list: CmdEntry[]; at: number }>();

/** The shell's own commands and skills that fit the slash word in the text. */
export function useHubSlashCommands(text: string, shell?: string, root?: string): SlashItem[] {
  const query = slashWord(text);
  const key = query !== undefined && shell && root ? `${shell}\0${root}` : '';
  useAnswer(key, async () => {
    if (Date.now() - (hubCommandCache.get(key)?.at ?? 0) < CACHE_MS) return;
    hubCommandCache.set(key, { list: await corvash().commands(shell!, root!), at: Date.now() });
  });
  return key ? rankHubCommands(hubCommandCache.get(key)?.list ?? [], query!) : [];
}
