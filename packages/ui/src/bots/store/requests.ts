import {
  type BotId,
  type BotMethod,
  type BotRequests,
  GROUP_OWNER,
  type HostEvent,
  SHARED_MEMORY,
} from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { cleanErrorText, useAppStore } from '../../frame/app/index.ts';
import type { Platform } from '../../kit/platform/index.ts';
import type { HostFields } from './host-fields.ts';
import { botsState, LOCAL_HOST } from './store.ts';

type Bots = NonNullable<Platform['bots']>;
export type BotBridge = Pick<Bots, 'rpc' | 'on'> & Partial<Pick<Bots, 'onFrame' | 'input' | 'secret'>>;

/** A computer with bots, and the line to it. */
export interface Host {
  key: string;
  bridge: BotBridge;
  fields: HostFields;
  /** The number of its last event that counts here. */
  applied: number;
  /** Events that come while a handshake runs. */
  early: HostEvent[] | null;
  greeting?: Promise<void>;
  /** Set while the host seems to open another library. */
  renewal?: ReturnType<typeof setTimeout>;
  reset: number;
  stop(): void;
}

export const hosts = new Map<string, Host>();

const ERRORS: Record<string, () => string> = {
  offline: () => tx('这台电脑上的 Bot 没能启动'),
  revoked: () => tx('那台电脑已经取消了配对'),
  unsure: () => tx('连接断了，不确定那边做成了没有。先看一眼再决定要不要重来。'),
  'not-found': () => tx('已经不在了'),
  'not-mine': () => tx('这个 Bot 在别的电脑上运行'),
  internal: () => tx('操作失败'),
};
/** How a line to another computer says that it leads nowhere. */
const UNREACHABLE = ['unreachable', 'timeout', 'auth timeout', 'closed'];

/** What the host answered, without the code in front of it. */
export function botErrorText(error: unknown): string {
  const text = cleanErrorText(error);
  const [, code = '', message = ''] = /^([a-z-]+): ?(.*)$/s.exec(text) ?? [];
  if (code === 'offline' && UNREACHABLE.includes(message)) return tx('连不上那台电脑');
  return ERRORS[code]?.() ?? (message || text);
}

export const botErrorCode = (error: unknown): string | undefined => /^([a-z-]+):/.exec(cleanErrorText(error))?.[1];

/** The computers whose library has this bot, whoever runs it. */
export const hostsKnowing = (botId: BotId): string[] =>
  [...hosts.values()].flatMap(({ key, fields }) => (botId in fields.bots ? key : []));

/** The computer on which a chat lives. */
export function hostOfChat(chatId: string): string {
  const { via, chats, pending } = botsState();
  const owner = chats[chatId]?.botId ?? pending.find((card) => card.chatId === chatId)?.botId;
  if (owner && owner !== GROUP_OWNER) return via[owner] ?? LOCAL_HOST;
  return [...hosts.values()].find(({ fields }) => chatId in fields.chats)?.key ?? LOCAL_HOST;
}

/** The computer that a request is for, by what it is about. */
export function hostForMethod(method: string, params: unknown): string {
  const { via, routines, pending } = botsState();
  const { botId, id, cardId, members, draft, extra, ...others } = (params ?? {}) as Record<string, unknown>;
  // A card that no longer waits is known by the chat that comes with the answer.
  const { chatId = (extra as { chatId?: unknown } | undefined)?.chatId } = others;
  const ofBot = (bot: unknown) => via[String(bot)] ?? LOCAL_HOST;
  if (botId !== undefined && botId !== SHARED_MEMORY) return ofBot(botId);
  if (method.startsWith('bots.') && id !== undefined) return ofBot(id);
  if (method.startsWith('routines.') && id !== undefined) return ofBot(routines[String(id)]?.botId);
  if (draft) return ofBot((draft as { botId?: unknown }).botId);
  if (typeof chatId === 'string') return hostOfChat(chatId);
  if (cardId !== undefined) return ofBot(pending.find(({ card }) => card.id === cardId)?.botId);
  return Array.isArray(members) ? ofBot(members[0]) : LOCAL_HOST;
}

type Params<Method extends BotMethod> = Parameters<BotRequests[Method]>;

/** The line to a computer's bots. */
export const bridgeTo = (key: string): BotBridge | undefined =>
  hosts.get(key)?.bridge ?? (key === LOCAL_HOST ? useAppStore.getState().platform?.bots : undefined);

export function askHost<Method extends BotMethod>(
  key: string,
  method: Method,
  ...[params]: Params<Method>
): Promise<ReturnType<BotRequests[Method]>> {
  const bridge = bridgeTo(key);
  if (!bridge) return Promise.reject(new Error('offline: '));
  return bridge.rpc(method, params) as Promise<ReturnType<BotRequests[Method]>>;
}

/** Asks the computer whose bot, chat or card this is about; else this one. */
export const askBots = <Method extends BotMethod>(
  method: Method,
  ...params: Params<Method>
): Promise<ReturnType<BotRequests[Method]>> => askHost(hostForMethod(method, params[0]), method, ...params);

/** Stops the bots of all computers, or lets them go on. */
export async function tryEverywhere(method: 'host.stopAll' | 'host.resumeAll'): Promise<void> {
  const reachable = [...hosts.keys()].filter((key) => botsState().hosts[key]?.online);
  const failed = (await Promise.allSettled(reachable.map((key) => askHost(key, method)))).find(
    ({ status }) => status === 'rejected',
  );
  if (failed) useAppStore.getState().showToast(botErrorText((failed as PromiseRejectedResult).reason));
}

/** The same for a press of a button: a failure shows as a notice, and gives undefined. */
export async function tryHost<Method extends BotMethod>(
  key: string,
  method: Method,
  ...params: Params<Method>
): Promise<ReturnType<BotRequests[Method]> | undefined> {
  try {
    return await askHost(key, method, ...params);
  } catch (error) {
    useAppStore.getState().showToast(botErrorText(error));
    return undefined;
  }
}

export const tryBots = <Method extends BotMethod>(
  method: Method,
  ...params: Params<Method>
): Promise<ReturnType<BotRequests[Method]> | undefined> => tryHost(hostForMethod(method, params[0]), method, ...params);
