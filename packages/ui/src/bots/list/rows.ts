import type { BotChat, BotListEntry, BotPhrase, PendingCard } from '@lumivane/core/bots';
import { langTag, tx } from '@lumivane/core/i18n';
import type { HostView } from '../store/index.ts';

const PHRASES: Record<BotPhrase, () => string> = {
  'on-screen': () => tx('你在操作它的屏幕'),
  'needs-you': () => tx('等你回答'),
  'screen-busy': () => tx('等屏幕空出来'),
  working: () => tx('在干活'),
  queued: () => tx('排队中'),
  'waiting-computer': () => tx('等电脑'),
  paused: () => tx('暂停了'),
};

export interface BotRowModel {
  entry: BotListEntry;
  /** It runs on another computer, and can only be looked at here. */
  away: boolean;
  /** The other computer through which it is reached. */
  computer?: string;
  working: boolean;
  needs: boolean;
  unread: boolean;
  phrase?: string;
  preview: string;
  /** When it was last heard of. */
  at?: string;
}

export function botRowModel(
  entry: BotListEntry,
  chats: readonly BotChat[],
  pending: readonly PendingCard[],
  host?: Pick<HostView, 'name' | 'online'>,
): BotRowModel {
  const { bot, mine, state } = entry;
  const own = chats.filter(({ botId, archived }) => botId === bot.id && !archived);
  let latest: BotChat | undefined;
  for (const chat of own) if (chat.kind !== 'routine-run' && (!latest || chat.updated > latest.updated)) latest = chat;
  const onScreen = state.phrase === 'on-screen';
  const waits = pending.some(({ botId }) => botId === bot.id) || own.some(({ attention }) => attention === 'needs-you');
  const needs = !onScreen && (state.phrase === 'needs-you' || waits);
  const working = state.phrase === 'working';
  const shown = needs ? 'needs-you' : state.phrase;
  const doing = shown && ((working && !needs && state.detail) || PHRASES[shown]());
  const present = entry.handover ? tx('等一台电脑接手') : doing;
  const phrase = host && !host.online ? tx('连不上') : present;
  return {
    entry,
    away: !mine,
    ...(host && { computer: host.name }),
    working,
    needs,
    unread: own.some(({ attention }) => attention === 'unread'),
    ...(phrase && { phrase }),
    preview: latest?.preview || bot.label || '',
    ...(latest && { at: latest.updated }),
  };
}

export interface BotListLayout {
  pins: BotRowModel[];
  sections: [name: string, rows: BotRowModel[]][];
  loose: BotRowModel[];
  /** The bots of other computers, each computer's together. */
  computers: [name: string, rows: BotRowModel[]][];
  hidden: BotRowModel[];
}

export function botListLayout(rows: readonly BotRowModel[]): BotListLayout {
  const organized = ({ entry }: BotRowModel) => entry.config?.organize ?? {};
  const visible = rows.filter((row) => !organized(row).hidden);
  const rest = visible.filter((row) => !organized(row).pinned);
  const isHere = ({ computer }: BotRowModel) => computer === undefined;
  const others = rest.filter((row) => !isHere(row));
  const named = Map.groupBy(rest.filter(isHere), (row) => organized(row).section ?? '');
  const byComputer = Map.groupBy(others, ({ computer = '' }) => tx('在「{name}」上', { name: computer }));
  const compare = new Intl.Collator(langTag()).compare;
  return {
    pins: visible
      .filter((row) => organized(row).pinned)
      .sort((a, b) => (organized(a).pinnedAt ?? 0) - (organized(b).pinnedAt ?? 0)),
    sections: [...named].filter(([name]) => name !== '').sort(([a], [b]) => compare(a, b)),
    computers: [...byComputer].sort(([a], [b]) => compare(a, b)),
    loose: named.get('') ?? [],
    hidden: rows.filter((row) => organized(row).hidden),
  };
}

/** The group chats of the list, in the order in which they were made. */
export const shownGroups = (chats: Record<string, BotChat>): BotChat[] =>
  Object.values(chats)
    .filter(({ kind, archived }) => kind === 'group' && !archived)
    .sort((a, b) => a.created.localeCompare(b.created) || a.id.localeCompare(b.id));
