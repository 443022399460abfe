import type { BotFrame } from '@lumivane/core/bots';
import type { Ipc, MadeMembers, MessageEvent } from '@lumivane/core/capabilities';
import type { Events } from '@lumivane/core/channels';
import { Subscribers } from './subscribers.ts';

interface BotReply {
  ok?: boolean;
  result?: unknown;
  error?: { code?: string; message?: string };
}

/** The result of a call to a bot host; the code at the head of the error is what the interface recognises. */
export async function resultOf(sent: Promise<unknown>): Promise<unknown> {
  const reply = (await sent) as BotReply | null | undefined;
  if (reply?.ok === true) return reply.result;
  throw new Error(`${reply?.error?.code ?? 'internal'}: ${reply?.error?.message ?? ''}`);
}

/** Sends a request whose reply and failure matter to nobody. */
export function sendOnly(ipc: Ipc, channel: string, ...args: unknown[]): void {
  ipc.invoke(channel, ...args).catch(() => {});
}

export const botRpc =
  (ipc: Ipc): MadeMembers['bots.rpc'] =>
  (method, params) =>
    resultOf(ipc.invoke('bot:rpc', { method, params }));

export const botSecret =
  (ipc: Ipc): MadeMembers['bots.secret'] =>
  (_botId, cardId, value, submit) => {
    const params = { cardId, value, ...(submit === true && { submit }) };
    return resultOf(ipc.invoke('bot:rpc', { method: 'cards.secret', params }));
  };

/** Never sent twice: a repeat would be a second click. */
export const botInput =
  (ipc: Ipc): MadeMembers['bots.input'] =>
  (botId, events) =>
    sendOnly(ipc, 'bot:input', { b: botId, e: events });

/** Notices of clicked notifications: the newest one waits until a handler has come. */
export function botNotices(ipc: Ipc): MadeMembers['bots.onOpen'] {
  type Notice = Events['bot:open'][0];
  let current: ((notice: Notice) => void) | undefined;
  let parked: Notice | undefined;
  ipc.on('bot:open', (_event, notice: Notice) => {
    if (current) current(notice);
    else parked = notice;
  });
  return (handler) => {
    current = handler;
    const waiting = parked;
    parked = undefined;
    if (waiting) handler(waiting);
    return () => {
      if (current === handler) current = undefined;
    };
  };
}

/** Frames of the bots' screens; the main process goes on only after each one's acknowledgement. */
export function botFrames(ipc: Ipc): MadeMembers['bots.onFrame'] {
  const subscribers = new Subscribers<[frame: BotFrame]>();
  let listening = false;
  const listener = (_event: MessageEvent, frame: Omit<BotFrame, 'jpeg'>, jpeg: Uint8Array) => {
    subscribers.tell('bot:frame', { ...frame, jpeg } as BotFrame);
    sendOnly(ipc, 'bot:frame-ack', { b: frame.botId, n: frame.n });
  };
  return (handler) => {
    if (!listening) ipc.on('bot:frame', listener);
    listening = true;
    return subscribers.add(handler);
  };
}
