import type { BotId, BotListEntry } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { useAppStore } from '../../frame/app/index.ts';
import { askHost, botErrorText, botsState, hostsKnowing, LOCAL_HOST, useBotsStore } from '../store/index.ts';
import { type MoveHost, moveBotToHost } from './move.ts';

const isOnline = (key: string) => botsState().hosts[key]?.online === true;

/** Resolves when the computer answers again. */
const reachable = (key: string): Promise<void> =>
  new Promise((resolve) => {
    if (isOnline(key)) return resolve();
    const stop = useBotsStore.subscribe(() => {
      if (!isOnline(key)) return;
      stop();
      resolve();
    });
    useAppStore.getState().platform?.botLinks?.wake();
  });

const moveHosts = (): MoveHost[] =>
  Object.entries(botsState().hosts).map(([key, { id, name, online, caps }]) => ({
    key,
    id,
    name: name || tx('这台电脑'),
    mayGive: online && caps.includes('remote-v1'),
    ask: (method, params) => askHost(key, method, ...([params] as never)),
    reachable: () => reachable(key),
  }));

/** Has this computer run a bot, whoever did before. A failure shows as a notice. */
export const claimHere = (id: BotId): void =>
  void askHost(LOCAL_HOST, 'bots.claim', { id }).catch((error) =>
    useAppStore.getState().showToast(botErrorText(error)),
  );

/** One bot of all computers is the owner's primary one; null leaves none. A failure shows as a notice. */
export async function setPrimaryBot(id: BotId | null): Promise<void> {
  const { bots, via, hosts } = botsState();
  if (id !== null) {
    if (!bots[id]) return;
    try {
      await askHost(via[id] ?? LOCAL_HOST, 'bots.setPrimary', { id });
    } catch (error) {
      useAppStore.getState().showToast(botErrorText(error));
      return;
    }
  }
  const former = Object.values(bots).filter(({ bot }) => bot.primary && bot.id !== id);
  const keys = new Set(former.map(({ bot }) => via[bot.id] ?? LOCAL_HOST));
  if (id !== null) keys.delete(via[id] ?? LOCAL_HOST);
  // Who can't be reached keeps its own until it is told again.
  for (const key of keys)
    if (hosts[key]?.online && hosts[key].caps.includes('search-v1'))
      await askHost(key, 'bots.setPrimary', { id: null }).catch(() => {});
}

/** The computers to which a bot can be moved at once. */
export function targetsFor({ bot, mine }: BotListEntry): { key: string; label: string }[] {
  const hosts = moveHosts();
  const isReachable = hosts.some(({ id, mayGive }) => id === bot.host.id && mayGive);
  if (!mine || !isReachable) return [];
  const sharing = hostsKnowing(bot.id);
  return hosts
    .filter(({ key, id }) => id !== bot.host.id && isOnline(key) && sharing.includes(key))
    .map(({ key, name }) => ({
      key,
      label: key === LOCAL_HOST ? tx('移到这台电脑') : tx('移到「{name}」', { name }),
    }));
}

/** For a press of a button: a failure shows as a notice. */
export async function moveTo({ bot }: BotListEntry, key: string): Promise<void> {
  const { showToast } = useAppStore.getState();
  showToast(tx('正在移动「{name}」…', { name: bot.name }));
  try {
    await moveBotToHost(bot, moveHosts(), key);
    showToast(tx('「{name}」移过去了', { name: bot.name }));
  } catch (error) {
    showToast(botErrorText(error));
  }
}
