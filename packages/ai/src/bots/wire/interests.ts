import { isRecord } from '@lumivane/core/formats';
import type { PendingRequest, Requests } from './requests.ts';

type Params = Record<string, unknown>;

export interface InterestPorts {
  ask: Requests['ask'];
  /** The page must read anew what it follows. */
  reset(): void;
  log(tag: string, ...values: unknown[]): void;
}

/** What a client wants to hear of, so that a host learns it again after each break. */
export function createInterests({ ask, reset, log }: InterestPorts) {
  const watches = new Map<string, Params>();
  let hello: unknown;
  let subscription: Params | undefined;
  let hostBoot: unknown;
  /** The last event that was heard. */
  let seq = 0;

  /** Whether the host is another process than before, whose events are numbered anew. */
  function noteBoot(answer: unknown): boolean {
    const boot = isRecord(answer) ? answer.boot : undefined;
    const isNew = hostBoot !== undefined && boot !== hostBoot;
    hostBoot = boot;
    if (isNew) seq = 0;
    return isNew;
  }

  const isReset = (answer: unknown): boolean => isRecord(answer) && answer.reset === true;

  return {
    noteEvent(at: number): void {
      if (at > seq) seq = at;
    },
    noteRequest(method: string, params: unknown): void {
      const record = isRecord(params) ? params : {};
      if (method === 'host.hello') hello = record;
      if (method === 'host.subscribe') subscription = record;
      if (method === 'screen.watch') watches.set(String(record.botId), record);
      if (method === 'screen.unwatch') watches.delete(String(record.botId));
    },
    noteAnswer(method: string, answer: unknown): void {
      if (method === 'host.hello') noteBoot(answer);
      if (method === 'host.subscribe' && isReset(answer)) reset();
    },
    /** Tells the host all of it again, but for what is asked anyway. */
    restore(open: readonly PendingRequest[]): void {
      const asks = (method: string, botId?: unknown) =>
        open.some(({ frame: { m, p } }) => m === method && (botId === undefined || (isRecord(p) && p.botId === botId)));
      let isTold = false;
      const resetOnce = () => {
        if (!isTold) reset();
        isTold = true;
      };
      if (hello !== undefined)
        ask('host.hello', hello, true).then(
          (answer) => noteBoot(answer) && resetOnce(),
          () => {},
        );
      if (subscription && !asks('host.subscribe')) {
        const since = Math.max(Number(subscription.since) || 0, seq);
        ask('host.subscribe', { ...subscription, since }, true).then(
          (answer) => isReset(answer) && resetOnce(),
          () => {},
        );
      }
      for (const [botId, params] of watches)
        if (!asks('screen.watch', botId))
          ask('screen.watch', params, true).catch(() => log('bot-client', 'rewatch failed', botId));
    },
  };
}
