import type { BotFrame } from '@lumivane/core/bots';

const LOSS_MS = 5000;
/** Two, so that the next one is on its way while a page draws. */
const MAX_IN_FLIGHT = 2;

interface Stream {
  /** By frame number, when each was sent. */
  inFlight: Map<number, number>;
  /** The newest one that is still to be sent. */
  pending?: BotFrame;
  timer?: NodeJS.Timeout;
}

export interface FrameFlow {
  push(frame: BotFrame): void;
  /** Covers every earlier frame of this bot as well. */
  ack(botId: string, n: number): void;
  dispose(): void;
}

/** Sends a window as many frames as it keeps up with. What it doesn't acknowledge in time counts as lost. */
export function frameFlow(send: (frame: BotFrame) => void, lossMs = LOSS_MS): FrameFlow {
  const streams = new Map<string, Stream>();
  let gone = false;

  function flush(stream: Stream): void {
    clearTimeout(stream.timer);
    stream.timer = undefined;
    const { inFlight, pending } = stream;
    if (!pending || gone) return;
    const now = Date.now();
    for (const [n, at] of inFlight) if (now - at > lossMs) inFlight.delete(n);
    if (inFlight.size >= MAX_IN_FLIGHT) {
      // A still page sends nothing more, so that nothing else would send this one.
      const wait = Math.max(10, Math.min(...inFlight.values()) + lossMs + 20 - now);
      stream.timer = setTimeout(() => flush(stream), wait).unref();
      return;
    }
    stream.pending = undefined;
    inFlight.set(pending.n, now);
    try {
      send(pending);
    } catch (error) {
      console.warn('[bot-screen]', 'frame', error);
    }
  }

  return {
    push(frame) {
      if (gone) return;
      const stream: Stream = streams.get(frame.botId) ?? { inFlight: new Map() };
      streams.set(frame.botId, stream);
      stream.pending = frame;
      flush(stream);
    },
    ack(botId, n) {
      const stream = streams.get(botId);
      if (!stream || !Number.isFinite(n)) return;
      for (const sent of stream.inFlight.keys()) if (sent <= n) stream.inFlight.delete(sent);
      flush(stream);
    },
    dispose() {
      gone = true;
      for (const { timer } of streams.values()) clearTimeout(timer);
      streams.clear();
    },
  };
}
