/*
 * Turns bot entries into what the list draws, in two steps. The first boils an entry, its chats
 * and its pending cards down to a row with a single status phrase; the second deals finished rows
 * and group chats out to pins, blocks per computer and hidden rows. The layout reads pinning,
 * hiding and sections from the entry kept inside each row. Both steps build new arrays and leave
 * the given ones as they were.
 */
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
  // Routine runs are passed over, so their text and time do not reach the row. On equal times the
  // chat met first stays.
  for (const chat of own) if (chat.kind !== 'routine-run' && (!latest || chat.updated > latest.updated)) latest = chat;
  const onScreen = state.phrase === 'on-screen';
  const waits = pending.some(({ botId }) => botId === bot.id) || own.some(({ attention }) => attention === 'needs-you');
  // While the user is on its screen a waiting question does not raise the row; otherwise a pending
  // card or a marked chat does, even if the state says working.
  const needs = !onScreen && (state.phrase === 'needs-you' || waits);
  const working = state.phrase === 'working';
  const shown = needs ? 'needs-you' : state.phrase;
  const doing = shown && ((working && !needs && state.detail) || PHRASES[shown]());
  const present = entry.handover ? tx('等一台电脑接手') : doing;
  // The strongest comes last: an unreachable computer hides the handover notice, which in turn
  // hides what the bot is doing.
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

export interface ComputerBlock {
  /** The computer's own id. */
  id: string;
  name: string;
  groups: BotChat[];
  sections: [name: string, rows: BotRowModel[]][];
  loose: BotRowModel[];
}

export interface BotListLayout {
  pins: BotRowModel[];
  /** This computer's first. With a single one it holds all that is neither pinned nor hidden. */
  computers: ComputerBlock[];
  hidden: BotRowModel[];
}

export interface GroupPlace {
  chat: BotChat;
  /** The computer that keeps it. */
  host: { id: string; name: string } | undefined;
}

const organized = ({ entry }: BotRowModel) => entry.config?.organize ?? {};

export function botListLayout(
  rows: readonly BotRowModel[],
  groups: readonly GroupPlace[],
  localId: string,
): BotListLayout {
  const visible = rows.filter((row) => !organized(row).hidden);
  const rest = visible.filter((row) => !organized(row).pinned);
  const compare = new Intl.Collator(langTag()).compare;
  // Pinned and hidden bots do not count here, so a computer that has nothing else gets no block.
  const hosts = [...rest.map(({ entry }) => entry.bot.host), ...groups.flatMap(({ host }) => (host?.id ? host : []))];
  const names = new Map(hosts.map(({ id, name }) => [id, name]));
  // This computer yields -1 against another and so comes first; the others go by name.
  const ids = [...names.keys()].sort(
    (a, b) => Number(b === localId) - Number(a === localId) || compare(names.get(a)!, names.get(b)!),
  );

  function block(id: string, own: readonly BotRowModel[], chats: readonly GroupPlace[]): ComputerBlock {
    // Rows without a section share the empty name, which is kept out of the sections and becomes
    // the loose rows.
    const named = Map.groupBy(own, (row) => organized(row).section ?? '');
    return {
      id,
      name: names.get(id) ?? '',
      groups: chats.map(({ chat }) => chat),
      sections: [...named].filter(([name]) => name !== '').sort(([a], [b]) => compare(a, b)),
      loose: named.get('') ?? [],
    };
  }
  const ofHost = (id: string) =>
    block(
      id,
      rest.filter(({ entry }) => entry.bot.host.id === id),
      groups.filter(({ host }) => host?.id === id),
    );
  // With two or more computers a group without a host matches no block; otherwise one block takes
  // the rest unfiltered. A bot both pinned and hidden appears under hidden alone, since pins are
  // drawn from the visible rows. A missing pinnedAt counts as 0 and sorts first.
  return {
    pins: visible
      .filter((row) => organized(row).pinned)
      .sort((a, b) => (organized(a).pinnedAt ?? 0) - (organized(b).pinnedAt ?? 0)),
    computers: ids.length > 1 ? ids.map(ofHost) : [block(ids[0] ?? '', rest, groups)],
    hidden: rows.filter((row) => organized(row).hidden),
  };
}

/** The group chats of the list, in the order in which they were made. */
export const shownGroups = (chats: Record<string, BotChat>): BotChat[] =>
  Object.values(chats)
    .filter(({ kind, archived }) => kind === 'group' && !archived)
    .sort((a, b) => a.created.localeCompare(b.created) || a.id.localeCompare(b.id));
