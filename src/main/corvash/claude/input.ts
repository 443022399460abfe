// The user's messages as lines for the shell. An interjection counts as delivered only when the shell echoes it.
import { randomUUID } from 'node:crypto';
import type { JsonRecord } from '@lumivane/core/formats';
import type { Img, TurnCtl } from '../adapter/index.ts';
import { normalizeClaudeImages } from '../media/index.ts';
import { textOf } from '../streams/index.ts';

/** The echo of a longer line, pictures included, might exceed what we read of a line: the message would go twice. */
const MAX_ECHOED = 7 * 1024 * 1024;

type Log = (...parts: unknown[]) => void;

export async function inputLine(log: Log, text: string, given?: Img[], uuid?: string): Promise<string> {
  const { images, dropped } = await normalizeClaudeImages(given);
  if (dropped > 0) log('claude-image-dropped', dropped);
  const content = [
    { type: 'text', text },
    ...images.map(({ data, mimeType }) => ({ type: 'image', source: { type: 'base64', media_type: mimeType, data } })),
  ];
  return `${JSON.stringify({ type: 'user', uuid, message: { role: 'user', content }, parent_tool_use_id: null })}\n`;
}

interface SteeringPorts {
  /** Settles when the turn's own message has been written, or never will be. */
  ready: Promise<unknown>;
  /** Settles when the shell may act on this text. */
  mayGo(text: string): Promise<unknown>;
  /** False when the shell can't take a line now. */
  write(line: string): false | Promise<boolean>;
  log: Log;
}

export function createSteering({ ready, mayGo, write, log }: SteeringPorts) {
  const pending = new Map<string, { onInjected?(): void; onLost?(): void }>();
  let queue = ready;

  const steer: NonNullable<TurnCtl['steer']> = (text, images, onInjected, onLost) => {
    // In order, even while an earlier one still converts its pictures.
    const result = queue
      .then(async () => {
        await mayGo(text);
        const uuid = randomUUID();
        const line = await inputLine(log, text, images, uuid);
        const written = line.length <= MAX_ECHOED && write(line);
        if (!written) return false;
        pending.set(uuid, { onInjected, onLost });
        if (await written) return 'pending' as const;
        pending.delete(uuid);
        return false;
      })
      .catch(() => false);
    queue = result;
    return result;
  };

  return {
    steer,
    count: () => pending.size,
    hear(line: JsonRecord): void {
      if (line.type !== 'user' || line.isReplay !== true || line.parent_tool_use_id) return;
      const echoed = pending.get(textOf(line.uuid));
      pending.delete(textOf(line.uuid));
      echoed?.onInjected?.();
    },
    /** Those without an echo become turns of their own. */
    handBack(): void {
      const lost = [...pending.values()];
      pending.clear();
      for (const { onLost } of lost) onLost?.();
    },
  };
}
