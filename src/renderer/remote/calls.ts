import { retold, tx } from '@lumivane/core/i18n';
import { failureIn, withFailure } from '@lumivane/core/remote';
import { encode } from './frames.ts';
import { createOutgoing } from './outgoing.ts';
import { keepsWords, type TypedCalls } from './typed-calls.ts';

const TURN_ACK_TIMEOUT_MS = 20_000;

/** Start or answer a turn of a hub chat, which the computer confirms within seconds. */
const TURN_CHANNELS = ['remote:startKvrChat', 'remote:replyKvrChat'];

/** Requests that write into the library. */
const WRITING = /^fs:(write|splice|replace)/;

/**
 * Whether a computer that may have carried the call out can be sent it again: it reads, or it writes only over the text
 * that the page knew.
 */
const isRepeatable = (channel: string, args: unknown[]): boolean =>
  /^(vault:current$|fs:(read|list|splice|replace))/.test(channel) ||
  // What is said of a conversation names the state that it goes on from.
  /^(chat:(change|look|save)|agent:(running|transcript))$/.test(channel) ||
  (channel === 'fs:writeText' && args[2] !== undefined) ||
  // Pictures of cards have names of their own.
  (channel === 'fs:writeBinary' && /^[^/]+\/assets\//.test(String(args[0]))) ||
  keepsWords(channel, args);

interface PendingCall {
  channel: string;
  text: string;
  isTurn: boolean;
  isRepeatable: boolean;
  isWriting: boolean;
  resolve(value: unknown): void;
  reject(error: Error): void;
  timer?: ReturnType<typeof setTimeout>;
}

/** What this page has asked of the computer and has no answer to. */
export function createCalls(isOpen: () => boolean, typed?: TypedCalls) {
  const pending = new Map<number, PendingCall>();
  const outgoing = createOutgoing();
  let count = 0;

  return {
    newId: (): number => ++count,
    isWaiting: (id?: number): boolean => (id === undefined ? pending.size > 0 : pending.has(id)),
    isWriting: (): boolean => [...pending.values()].some((call) => call.isWriting),

    ask(ch: string, a: unknown[]): Promise<unknown> {
      const id = ++count;
      const isTurn = TURN_CHANNELS.includes(ch);
      const text = encode({ id, ch, a });
      return new Promise((resolve, reject) => {
        const call: PendingCall = {
          channel: ch,
          text,
          isTurn,
          isRepeatable: isRepeatable(ch, a),
          isWriting: WRITING.test(ch) || keepsWords(ch, a),
          resolve,
          reject,
        };
        if (isTurn)
          call.timer = setTimeout(() => {
            pending.delete(id);
            reject(new Error(tx('电脑还未确认收到。消息已保留，可以重试。')));
          }, TURN_ACK_TIMEOUT_MS);
        pending.set(id, call);
        typed?.keep(id, ch, a);
        if (isOpen()) outgoing.add({ id, text });
      });
    },

    settle(frame: Record<string, unknown>, id: number): void {
      const call = pending.get(id);
      if (!call) return;
      pending.delete(id);
      outgoing.forget(id);
      typed?.answered(id, frame.v);
      clearTimeout(call.timer);
      const failed = 'e' in frame ? String(frame.e) : failureIn(frame.v);
      const said = failed && retold(failed, frame.source);
      if (!('e' in frame)) return void call.resolve(said === failed ? frame.v : withFailure(frame.v, said!));
      const text = call.isTurn ? said! : `Error invoking remote method: ${said}`;
      const code = typeof frame.code === 'string' && { code: frame.code };
      call.reject(Object.assign(new Error(text), { channel: call.channel, ...code }));
    },

    confirm: outgoing.confirm,

    /** Sends what has no answer yet over a new line. `isKnown`: the computer still has the beginnings of long ones. */
    attach(socket: WebSocket, isKnown: boolean): void {
      const unanswered = [...pending].map(([id, { text }]) => ({ id, text }));
      outgoing.attach(socket, unanswered, isKnown);
    },

    /** Leaves all calls alone. What it returns sends those again that the computer may get twice. */
    setAside(): () => void {
      const unanswered = [...pending].filter(([, call]) => call.isRepeatable);
      pending.clear();
      return () => {
        for (const [id, call] of unanswered) {
          pending.set(id, call);
          outgoing.add({ id, text: call.text });
        }
      };
    },

    rejectAll(text: string): void {
      for (const call of pending.values()) {
        clearTimeout(call.timer);
        call.reject(new Error(text));
      }
      pending.clear();
    },
  };
}

export type Calls = ReturnType<typeof createCalls>;
