/*
 * Decides what can be done about where a bot runs, and offers it in the bot's menu and in a notice
 * above its chat. Both read the entry's `mine` and `handover` and either act at once or put a
 * dialog into a small store. `PlacementDialogs` renders whatever that store holds, so it has to be
 * mounted for the choices with a dialog to show anything. Export is a separate menu item that
 * saves the bot as a JSON file.
 */
import type { BotListEntry } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { Computer, Download } from 'lucide-react';
import { create } from 'zustand';
import { exporting, fileNameOf, saveBytes, useMayDo } from '../../frame/app/index.ts';
import type { MenuItem } from '../../kit/controls/index.ts';
import { askBots, LOCAL_HOST, useBotsStore } from '../store/index.ts';
import { claimHere, moveTo, targetsFor } from './hosts.ts';
import { ClaimDialog, HandOverDialog, TakeBackDialog, TakeOverDialog } from './MoveDialogs.tsx';
import './placement.css';

/**
 * The keys serve as the kinds in the store and as menu ids, so a new dialog needs only an entry
 * here to be available to `ask`.
 */
const dialogs = { handOver: HandOverDialog, takeOver: TakeOverDialog, claim: ClaimDialog, takeBack: TakeBackDialog };

/**
 * One dialog at most is open at a time. It keeps the entry as it was when asked for, so later
 * changes to the bot in the list don't reach it.
 */
const useMove = create<{ open: { kind: keyof typeof dialogs; entry: BotListEntry } | null }>(() => ({ open: null }));
const ask = (kind: keyof typeof dialogs, entry: BotListEntry) => useMove.setState({ open: { kind, entry } });

export function PlacementDialogs() {
  const open = useMove((state) => state.open);
  if (!open) return null;
  const Dialog = dialogs[open.kind];
  return <Dialog entry={open.entry} onClose={() => useMove.setState({ open: null })} />;
}

const icon = <Computer size={15} />;
/**
 * A bot without an entry in `via` counts as local. The store is read once, without subscribing, so
 * the answer is as fresh as the moment when the menu is built.
 */
const isHere = ({ bot }: BotListEntry) => (useBotsStore.getState().via[bot.id] ?? LOCAL_HOST) === LOCAL_HOST;

/** What a bot's menu offers about where it runs. */
export function placementItems(entry: BotListEntry): MenuItem[] {
  const { mine, handover } = entry;
  // Direct moves come first; the list is empty when the bot isn't ours or its computer can't give
  // it away now.
  const items: MenuItem[] = targetsFor(entry).map(({ key, label }) => ({
    id: `move-${key}`,
    label,
    icon,
    run: () => void moveTo(entry, key),
  }));
  const add = (kind: keyof typeof dialogs, label: string) =>
    items.push({ id: kind, label, icon, run: () => ask(kind, entry) });
  // The first case that fits wins, so at most one dialog is offered. A bot given away gets only
  // the way back, even where a later case would fit too. One of ours that runs on another computer
  // and isn't offered gets none, just the direct moves above.
  if (handover === 'given') add('takeBack', tx('收回…'));
  else if (mine && isHere(entry)) add('handOver', tx('交给另一台电脑…'));
  else if (handover === 'offered') add('takeOver', tx('接到这台电脑…'));
  else if (!mine && items.length === 0) add('claim', tx('改在这台电脑上运行…'));
  // The separator belongs to these items, so a menu without them gets no stray line.
  return items.length > 0 ? [...items, { separator: true }] : [];
}

async function exportBot({ bot }: BotListEntry): Promise<void> {
  // Asked of the computer that has the bot, through `askBots`; the pack is written out as it
  // comes.
  const pack = await askBots('bots.export', { id: bot.id });
  await saveBytes(`${fileNameOf(bot.name)}.json`, new TextEncoder().encode(JSON.stringify(pack)));
}

/**
 * Stays visible but disabled for a bot that isn't ours.
 */
export const exportItem = (entry: BotListEntry): MenuItem => ({
  id: 'export',
  label: tx('导出…'),
  icon: <Download size={15} />,
  disabled: !entry.mine,
  run: () => void exporting(() => exportBot(entry)),
});

/** Says above a bot's chat why nobody answers there, and what can be done about it. */
export function PlacementNotice({ entry }: { entry: BotListEntry }) {
  // Without this right the notice still explains the situation, just without buttons.
  const mayMove = useMayDo('approve');
  const { bot, mine, handover } = entry;
  if (mine) return null;
  const names = { name: bot.name, host: bot.host.name };
  const button = (kind: keyof typeof dialogs, label: string) =>
    mayMove && (
      <button type="button" className="dial" onClick={() => ask(kind, entry)}>
        {label}
      </button>
    );
  // Given away with no computer named as the receiver: it was left in the library, so there is a
  // code to show again. With a name, such as `Desk`, it is a move to that computer and no code is
  // offered.
  const isLeft = handover === 'given' && !bot.host.name;
  const given = isLeft
    ? tx('「{name}」交出去了，还没有电脑接手。', names)
    : tx('「{name}」正要移到「{host}」，那边还没有接手。', names);
  // An entry without a host id belongs to no computer, and only then can it be claimed here
  // directly, with no dialog to confirm.
  const elsewhere = bot.host.id
    ? tx('「{name}」在「{host}」上运行。要移过来，到那台电脑上把它交出来。', names)
    : tx('还没有电脑运行「{name}」。', names);
  return (
    <div className="vibe-warning bot-placement" role="status">
      <Computer size={15} aria-hidden />
      {handover === 'given' && <span>{given}</span>}
      {handover === 'offered' && <span>{tx('「{host}」把「{name}」交了出来，等一台电脑接手。', names)}</span>}
      {!handover && <span>{elsewhere}</span>}
      {isLeft && button('handOver', tx('显示代码'))}
      {handover === 'given' && button('takeBack', tx('收回'))}
      {!handover && !bot.host.id && mayMove && (
        <button type="button" className="dial" onClick={() => claimHere(bot.id)}>
          {tx('在这里运行')}
        </button>
      )}
      {handover === 'offered' && button('takeOver', tx('接到这台电脑'))}
    </div>
  );
}
