import type { BotListEntry } from '@lumivane/core/bots';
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
