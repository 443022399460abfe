// The user's messages as Codex takes them: the turn's own, and those that are steered into it.
import { randomUUID } from 'node:crypto';
import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { inOrder } from '../../save/index.ts';
import type { Img, TurnCtl } from '../adapter/index.ts';
import { errName } from '../processes/index.ts';
import type { Notification } from '../streams/index.ts';
import type { Conn } from './connection.ts';
import type { UserInput } from './protocol.ts';

const STEER_WAIT_MS = 5000;

/** Two messages of one millisecond must not share their files. */
let lastStamp = 0;

const textInput = (text: string): UserInput => ({ type: 'text', text, text_elements: [] });

export type Inputs = ReturnType<typeof createInputs>;

/** Pictures travel as files, which last as long as the turn. */
export function createInputs(hubFolder: string) {
  const folder = join(hubFolder, 'tmp');
  const files: Promise<string>[] = [];

  async function write(path: string, data: string): Promise<string> {
    await mkdir(folder, { recursive: true, mode: 0o700 });
    await inOrder([path], (writing) => writing.save(path, Buffer.from(data, 'base64'), { mode: 0o600 }));
    return path;
  }

  return {
    async inputOf(text: string, images: Img[] = []): Promise<UserInput[]> {
      lastStamp = Math.max(Date.now(), lastStamp + 1);
      const written = images.map(({ data, mimeType }, index) => {
        const extension = ['png', 'webp', 'gif'].find((kind) => mimeType.includes(kind)) ?? 'jpg';
        return write(join(folder, `img-${lastStamp}-${index}.${extension}`), data);
      });
      files.push(...written);
      return [textInput(text), ...(await Promise.all(written)).map((path) => ({ type: 'localImage' as const, path }))];
    },
    remove: () => Promise.allSettled(files.map((file) => file.then(rm))),
  };
}

interface Steered {
  text: string;
  /** Codex has answered the request. */
  isAccepted?: boolean;
  onInjected?(): void;
  onLost?(): void;
}

/** `signal` fires when the turn is stopped or over. A message counts as delivered when Codex echoes it. */
export function createSteering(conn: Conn, { inputOf }: Inputs, turnId: () => string, signal: AbortSignal) {
  const pending = new Map<string, Steered>();
  const started = Promise.withResolvers<void>();
  let queue: Promise<unknown> = Promise.resolve();
  signal.addEventListener('abort', () => started.resolve());

  const canSend = () => !signal.aborted && !!conn.thread && !!turnId();

  async function request(input: UserInput[], clientUserMessageId?: string): Promise<boolean> {
    if (!canSend()) return false;
    await conn.call('turn/steer', { threadId: conn.thread?.id, expectedTurnId: turnId(), input, clientUserMessageId });
    return true;
  }

  function failed(error: unknown): false {
    conn.log('codex-steer-failed', errName(error));
    return false;
  }

  const steer: NonNullable<TurnCtl['steer']> = async (text, images, onInjected, onLost) => {
    const [id, entry] = [randomUUID(), { text: text.trim(), onInjected, onLost } as Steered];
    const patience = new Promise((resolve) => setTimeout(resolve, STEER_WAIT_MS).unref());
    pending.set(id, entry);
    // In order, even while an earlier one still writes its pictures.
    const sent = queue
      .then(() => Promise.race([started.promise, patience]))
      .then(async () => canSend() && request(await inputOf(text, images), id))
      .catch(failed);
    queue = sent;
    entry.isAccepted = await sent;
    const isEchoed = !pending.has(id);
    if (isEchoed || (entry.isAccepted && !signal.aborted)) return 'pending';
    pending.delete(id);
    return false;
  };

  function settle(outcome: 'onInjected' | 'onLost'): void {
    for (const [id, entry] of pending) if (entry.isAccepted && pending.delete(id)) entry[outcome]?.();
  }

  return {
    steer,
    /** The turn has an id. */
    open: () => started.resolve(),
    /** It is on the wire before this returns. */
    steerText: (text: string): Promise<boolean> => request([textInput(text)]).catch(failed),

    hear({ method, params }: Notification): void {
      const { type, clientId, content } = Object(params.item);
      if (type !== 'userMessage' || (method !== 'item/started' && method !== 'item/completed')) return;
      const text = [content]
        .flat()
        .map((part) => part?.text ?? '')
        .join('')
        .trim();
      const id = clientId ?? [...pending].find(([, entry]) => entry.isAccepted && entry.text === text)?.[0];
      const echoed = pending.get(id);
      pending.delete(id);
      echoed?.onInjected?.();
    },
    /** Codex ends no turn well before it has read them. */
    confirm: () => settle('onInjected'),
    handBack: () => settle('onLost'),
  };
}
