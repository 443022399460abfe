import {
  type BotFrame,
  type BotId,
  type HostEvent,
  type RpcRequest,
  type RpcResponse,
  screenFrameBytes,
} from '@lumivane/core/bots';
import { botMethodNeed, type DevicePerm, permAllows, permLabel } from '@lumivane/core/device-rights';
import { isRecord } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { botSealing } from '@lumivane/core/remote';
import type { DeviceHub } from '../devices/index.ts';
import {
  ANSWERS_LAST_MS,
  type Base64,
  type HostFrame,
  isRepeatable,
  randomId,
  readFrame,
  writeFrame,
} from './protocol.ts';

/** Above it the line is too slow for what may be lost. */
const CONGESTED_BYTES = 4 * 1024 * 1024;

/** What the server needs of the host that it serves. */
export interface ServedHost {
  attach(client: {
    id: string;
    device: string;
    send(event: HostEvent): void;
    frame(frame: BotFrame): void;
    unseal(botId: BotId, cardId: string, sealed: string): Promise<string | null>;
  }): () => void;
  handle(clientId: string, request: RpcRequest): Promise<RpcResponse>;
  input(clientId: string, botId: BotId, events: unknown): void;
}

/** Sends screens no faster than they are acknowledged. */
export interface FrameFlow {
  push(frame: BotFrame): void;
  ack(botId: BotId, n: number): void;
  dispose(): void;
}

export interface WireServerOptions {
  host: ServedHost;
  devices: DeviceHub;
  frameFlow(send: (frame: BotFrame) => void): FrameFlow;
  base64: Base64;
  log(tag: string, ...values: unknown[]): void;
}

/** One connection's way out. */
export interface WireSink {
  send(text: string): void;
  sendBin(bytes: Uint8Array): void;
  /** Bytes that wait to be sent. */
  buffered(): number;
  open(): boolean;
}

export interface DeviceLogin {
  /** The device's pairing key. */
  key?: string;
  /** What the device may do at this moment. */
  perm(): DevicePerm;
}

export interface WireConnection {
  message(text: string): void;
  beat(): void;
  closed(): void;
}

const refused = (message: string): RpcResponse => ({ ok: false, error: { code: 'invalid', message } });

/**
 * The host's end of the bots' socket, for devices that have proved who they are. It remembers what it has answered: a
 * request that comes again after a break is not carried out again.
 */
export function createWireServer({ host, devices, frameFlow, base64, log }: WireServerOptions) {
  const boot = randomId();
  /** By client, then by request. Without an end the answer is still on its way. */
  const answers = new Map<string, Map<string, { answer: Promise<RpcResponse>; until?: number }>>();
  let connections = 0;

  function dropOldAnswers(): void {
    for (const [client, kept] of answers) {
      for (const [id, { until }] of kept) if (until !== undefined && until < Date.now()) kept.delete(id);
      if (kept.size === 0) answers.delete(client);
    }
  }

  /** Carries a request out, unless that has been done for this client before. */
  function once(clientId: string, id: string, method: string, run: () => Promise<RpcResponse>): Promise<RpcResponse> {
    if (isRepeatable(method)) return run();
    const kept = answers.get(clientId) ?? new Map();
    answers.set(clientId, kept);
    const known = kept.get(id);
    if (known) return known.answer;
    const entry: { answer: Promise<RpcResponse>; until?: number } = { answer: run() };
    kept.set(id, entry);
    void entry.answer.finally(() => {
      entry.until = Date.now() + ANSWERS_LAST_MS;
    });
    return entry.answer;
  }

  return {
    /** `clientId` is the device's, which all of its connections share. */
    connect(sink: WireSink, clientId: string, { key, perm }: DeviceLogin): WireConnection {
      const session = randomId();
      // Each connection follows chats and screens of its own.
      const id = `${clientId}#${++connections}`;
      const sealing = key ? botSealing(key) : undefined;
      let typed = 0;

      const send = (frame: HostFrame) => {
        if (sink.open()) sink.send(writeFrame(frame, base64));
      };
      const flow = frameFlow((frame) => {
        if (sink.open() && sink.buffered() < CONGESTED_BYTES) sink.sendBin(screenFrameBytes(frame));
      });
      const detach = host.attach({
        id,
        device: clientId,
        send(event) {
          // Streamed text comes once more with its finished line.
          if (event.seq !== 0 || sink.buffered() < CONGESTED_BYTES) send({ ev: event });
        },
        frame: flow.push,
        unseal: async (botId, cardId, sealed) => sealing?.openSecret(botId, cardId, sealed) ?? null,
      });

      async function answer({ id: request, m, p }: Record<string, unknown>): Promise<void> {
        if (typeof request !== 'string' || request.length > 100 || typeof m !== 'string') return;
        const needed = botMethodNeed(m);
        const carryOut = async (): Promise<RpcResponse> => {
          if (!permAllows(perm(), needed))
            return refused(
              tx('这台设备的权限不够（要「{need}」）：在电脑上的「设置 → 手机远程」里调整', {
                need: permLabel(needed),
              }),
            );
          // In the clear it would have been on the line already; nobody shall get used to that.
          if (m === 'cards.secret' && isRecord(p) && p.value !== undefined) return refused('not sealed');
          return host.handle(id, { method: m, params: p });
        };
        send({ id: request, r: await once(clientId, request, m, carryOut) });
      }

      function input({ b, e, x }: Record<string, unknown>): void {
        if (typeof b !== 'string' || !permAllows(perm(), botMethodNeed('screen.take'))) return;
        if (typeof x !== 'string') {
          const isMouse = (event: unknown) => isRecord(event) && event.t === 'mouse';
          if (Array.isArray(e) && e.every(isMouse)) host.input(id, b, e);
          return;
        }
        const events = sealing?.openInput(session, typed, b, x);
        if (events === undefined) {
          log('bot-wire', 'typed input that was not sealed for this connection');
          return;
        }
        typed++;
        host.input(id, b, events);
      }

      send({ authed: { boot, session } });
      return {
        message(text) {
          const frame = readFrame(text, base64);
          if (!isRecord(frame)) return;
          if ('id' in frame) answer(frame).catch((error) => log('bot-wire', String(error).slice(0, 300)));
          else if (isRecord(frame.fa)) flow.ack(String(frame.fa.b), Number(frame.fa.n));
          else if (isRecord(frame.in)) input(frame.in);
          else if (isRecord(frame.dv)) devices.offer(id, clientId, frame.dv, (command) => send({ dq: command }));
          else if (isRecord(frame.dr)) devices.reply(id, frame.dr);
        },
        beat() {
          dropOldAnswers();
          send({ beat: true });
        },
        closed() {
          detach();
          flow.dispose();
          devices.withdraw(id);
        },
      };
    },
    /** The device is no longer paired. */
    forget: (clientId: string): void => void answers.delete(clientId),
  };
}

export type WireServer = ReturnType<typeof createWireServer>;
