/*
 * Draws the drawer with the computers, today's cost and the next routines. Bots, routines and
 * hosts come live from the bots store, while the name of this computer and the cost are asked for
 * once per opening and filled in when they arrive. From these the render derives one row per
 * computer and the soonest routines. Each row closes the drawer before it leads elsewhere, and
 * choosing another chat in the store closes it too.
 */
import type { BotRoutine } from '@lumivane/core/bots';
import { clockStyle, langTag, tx } from '@lumivane/core/i18n';
import { Coins, Monitor, Plus, X } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { IconButton, useFocusInside, useLayer } from '../../kit/controls/index.ts';
import { BotAvatar, closeDrawer, openDialog, useDrawer } from '../list/index.ts';
import { money } from '../money.ts';
import { openPanel } from '../panel/index.ts';
import { openBotSettings } from '../settings/index.ts';
import { askBots, LOCAL_HOST, openBotChat, useBotsStore } from '../store/index.ts';
import './drawer.css';

const ROUTINES = 3;

const timeOf = (next: number) => new Date(next).toLocaleString(langTag(), { weekday: 'short', ...clockStyle() });

/**
 * Gives at most `ROUTINES` that will really run, earliest first: with `next` at 50, 0, 20, 40 and
 * 30 it returns those at 20, 30 and 40. A `next` of 0 counts as no time set, and a routine whose
 * bot isn't in `known` is dropped, since its row couldn't lead to a chat.
 */
function soonest(routines: Record<string, BotRoutine>, known: object): BotRoutine[] {
  return Object.values(routines)
    .filter(({ enabled, paused, next, botId }) => enabled && !paused && next > 0 && botId in known)
    .sort((a, b) => a.next - b.next)
    .slice(0, ROUTINES);
}

/** Beside the list: the computers that run bots, what they have cost today, and what they do next. */
export function BotsDrawer() {
  const { open } = useDrawer();
  // The inner component exists only while the drawer is open, so each opening asks anew and a
  // closed drawer keeps no subscriptions.
  return open ? <OpenDrawer /> : null;
}

function OpenDrawer() {
  const box = useRef<HTMLElement>(null);
  const bots = useBotsStore((state) => state.bots);
  const routines = useBotsStore((state) => state.routines);
  const hosts = useBotsStore((state) => state.hosts);
  const via = useBotsStore((state) => state.via);
  const canConnect = useAppStore(({ platform }) => platform?.botLinks !== undefined);
  const [here, setHere] = useState('');
  // Undefined until the answer comes, so that the row shows no amount rather than a false zero.
  const [today, setToday] = useState<number>();
  useLayer(box, true, closeDrawer);
  useFocusInside(box);
  // Whoever chooses a chat in the list wants to see it.
  useEffect(
    () =>
      useBotsStore.subscribe((now, before) => (now.bot !== before.bot || now.open !== before.open) && closeDrawer()),
    [],
  );
  useEffect(() => {
    // Without an answer the drawer shows what is known.
    askBots('host.settings.get').then(
      ({ settings }) => setHere(settings.name),
      () => {},
    );
    askBots('usage.get', { days: 1 }).then(
      (report) => setToday((report as { today: { usd: number } }).today.usd),
      () => {},
    );
  }, []);

  const all = Object.values(bots);
  // `via` is keyed by bot and holds the key of the host that it is reached through. Only bots
  // marked `mine` count.
  const runBy = (key: string) => all.filter(({ bot, mine }) => mine && via[bot.id] === key);
  const own = runBy(LOCAL_HOST);
  const linked = Object.entries(hosts).filter(([key]) => key !== LOCAL_HOST);
  // The keys of `hosts` are not compared here, but the `id` inside each host, since that is what a
  // bot carries in `bot.host.id`.
  const isLinked = (id: string) => linked.some(([, host]) => host.id === id);
  // Bots of others, grouped by their computer. Those on a linked computer are left out, as it has
  // its own row already and would otherwise appear twice.
  const others = Map.groupBy(
    all.filter(({ bot, mine }) => !mine && !isLinked(bot.host.id)),
    ({ bot }) => bot.host.id,
  );
  // This computer comes first, then the linked ones, then those known only through their bots,
  // which are shown as offline. An empty name falls through to the one that an own bot carries,
  // and at last to a general label.
  const computers = [
    { id: '', name: here || own[0]?.bot.host.name || tx('这台电脑'), count: own.length, online: true },
    ...linked.map(([id, { name, online }]) => ({ id, name, count: runBy(id).length, online })),
    ...[...others].map(([id, list]) => ({ id, name: list[0]!.bot.host.name, count: list.length, online: false })),
  ];
  // Returns a handler and doesn't act itself. The drawer is closed first, so that what `act` opens
  // isn't opened beneath it.
  const leadTo = (act: () => void) => () => {
    closeDrawer();
    act();
  };
  const next = soonest(routines, bots);
  return (
    <>
      <button type="button" className="bot-veil" aria-label={tx('关闭')} tabIndex={-1} onClick={closeDrawer} />
      <aside ref={box} className="bots-drawer" aria-label={tx('概况')}>
        <header>
          <h2>{tx('概况')}</h2>
          <IconButton label={tx('关闭')} onClick={closeDrawer}>
            <X size={16} aria-hidden />
          </IconButton>
        </header>
        <h3>{tx('电脑')}</h3>
        {computers.map(({ id, name, count, online }) => (
          <button key={id} type="button" className="menu-item" onClick={leadTo(() => openBotSettings(id))}>
            <Monitor size={16} aria-hidden />
            <b>{name}</b>
            <i className={online ? 'bot-dot online' : 'bot-dot'} aria-hidden />
            <small>{tx('{n} 个 Bot', { n: count })}</small>
          </button>
        ))}
        {canConnect && (
          <button type="button" className="menu-item" onClick={leadTo(() => openDialog({ kind: 'connect' }))}>
            <Plus size={16} aria-hidden />
            <b>{tx('连接电脑')}</b>
          </button>
        )}
        <h3>{tx('今天')}</h3>
        <button type="button" className="menu-item" onClick={leadTo(() => openBotSettings(LOCAL_HOST))}>
          <Coins size={16} aria-hidden />
          <b>{tx('用量')}</b>
          {today !== undefined && <small>{money(today)}</small>}
        </button>
        {next.length > 0 && <h3>{tx('接下来')}</h3>}
        {next.map(({ id, botId, name, next: at }) => (
          <button
            key={id}
            type="button"
            className="menu-item"
            onClick={leadTo(() => {
              openBotChat(botId);
              openPanel('detail');
            })}
          >
            <BotAvatar avatar={bots[botId]?.bot.avatar} size={20} />
            <b>{name}</b>
            <small>{timeOf(at)}</small>
          </button>
        ))}
      </aside>
    </>
  );
}
