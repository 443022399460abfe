/*
 * Checks a turn requested from outside and has a window's page run it over a message port.
 * `cliRequest` turns loose arguments into a request, or throws with a text for the caller.
 * `cliTurn` then reserves the session, sends the request and passes the page's messages to the
 * hooks until one of them settles the promise. An abort or a closed port settles it too, and every
 * way out frees the session.
 */
import { randomUUID } from 'node:crypto';
import { realpath, stat } from 'node:fs/promises';
import { isAbsolute } from 'node:path';
import type { CliTurnRequest } from '@lumivane/core/channels';
import type { AppWindow } from '@lumivane/runtime';
import { isRecord } from '../../agent-socket/index.ts';

/** By the names that people see. */
const ENGINES: Record<string, NonNullable<CliTurnRequest['engine']>> = {
  Revazez: 'zazeduz',
  Reruvovid: 'lightning',
  Dudor: 'storm',
  Corvash: 'corvash',
};
const SHELLS: unknown[] = ['codex', 'claude', 'antigravity', 'deepseek', 'cursor'];

function engineOf(given: unknown): CliTurnRequest['engine'] {
  if (given === undefined) return undefined;
  const wanted = typeof given === 'string' ? given.toLowerCase() : '';
  // Takes the shown name or the code in any case: `reruvovid` and `LIGHTNING` both give
  // `lightning`. A value that is not a string has become empty and matches nothing.
  const found = Object.entries(ENGINES).find(([name, code]) => wanted === code || wanted === name.toLowerCase());
  if (!found) throw new Error(`Unknown engine. There are ${Object.keys(ENGINES).join(', ')}`);
  return found[1];
}

/**
 * The length is counted before trimming, so surrounding blanks use up the limit too.
 */
export const isTaskText = (text: unknown): text is string =>
  typeof text === 'string' && text.length <= 128_000 && text.trim() !== '';

/** Checks the arguments of a turn as they came from outside. */
export async function cliRequest(args: Record<string, unknown>): Promise<CliTurnRequest> {
  const { prompt, resume, shell } = args;
  if (typeof args.project !== 'string' || !isAbsolute(args.project))
    throw new Error('Expected an absolute project path');
  // Rejects when the path does not exist. What goes on is the resolved path, without links or
  // dots.
  const project = await realpath(args.project);
  if (!(await stat(project)).isDirectory()) throw new Error('Expected a project directory');
  if (!isTaskText(prompt)) throw new Error('Expected a task of 1–128000 characters');
  if (resume !== undefined && !(typeof resume === 'string' && /^[a-z0-9]{8}$/.test(resume)))
    throw new Error('Invalid session ID');
  const engine = engineOf(args.engine);
  // A shell may be named only together with `corvash`, so a resumed session, which may not name an
  // engine, can't choose a shell either.
  if (shell !== undefined && !(engine === 'corvash' && SHELLS.includes(shell))) throw new Error('Invalid shell');
  if (resume && engine) throw new Error('A resumed session uses its existing engine');
  const [list, interactive] = [args.list === true, args.interactive === true];
  return { list, project, prompt, interactive, resume, engine, shell } as CliTurnRequest;
}

export interface TurnHooks {
  /** Is given, at once, the function that posts an interjection to the page. */
  onInput(post: (message: unknown) => void): void;
  progress(text: string): void;
  /** Makes the turn a bot's task, unless it is a phone's reply. */
  started?(session: string): void;
  operation?: CliTurnRequest['operation'];
  receipt?(id: string, accepted: boolean): void;
}

/** The keys of the turns in progress, whoever started them. */
const busy = new Set<string>();

/**
 * Two turns with the same key exclude each other. Lists, new conversations and side questions get
 * a random key and never collide. Steering, settings and transfers each have a prefix, so they can
 * run during a turn of the session but not twice at once.
 */
function busyKey(request: CliTurnRequest, operation: TurnHooks['operation']): string {
  const { list, resume, remoteSteer, remoteSettings, remoteTransfer } = request;
  if (list || !resume || operation?.action === 'side') return randomUUID();
  if (remoteSteer) return `steer:${resume}`;
  if (remoteSettings) return `settings:${resume}`;
  return remoteTransfer ? `transfer:${resume}` : resume;
}

/**
 * Has a window's page run one turn, and gives the JSON text of its `id` and `text`. A failure carries `session` when
 * the conversation exists.
 */
export async function cliTurn(
  window: Pick<AppWindow, 'sendWithPort'>,
  request: CliTurnRequest,
  signal: AbortSignal,
  { onInput, progress, started, operation, receipt }: TurnHooks,
): Promise<string> {
  signal.throwIfAborted();
  const key = busyKey(request, operation);
  if (busy.has(key)) throw new Error('Session already in use');

  const { promise, resolve, reject } = Promise.withResolvers<string>();
  function receive(message: unknown): void {
    const said = isRecord(message) ? message : {};
    const { id, text, error } = said;
    // The first three kinds leave the turn open; the rest settle it. A receipt or a start for
    // which no hook was given falls through and, without other fields, ends the turn as invalid.
    if (receipt && typeof said.receipt === 'string') receipt(said.receipt, said.accepted === true);
    else if (started && typeof said.started === 'string') started(said.started);
    else if (typeof said.progress === 'string') progress(said.progress);
    else if (typeof error === 'string')
      reject(
        Object.assign(
          new Error(error),
          typeof id === 'string' && id && { session: id },
          said.stopped === true && { stopped: true },
        ),
      );
    else if (typeof id === 'string' && typeof text === 'string') resolve(JSON.stringify({ id, text }));
    else reject(new Error('Invalid CLI response'));
  }

  const sent = started && !request.remoteReply ? { ...request, botTask: true, operation } : request;
  const port = window.sendWithPort('ext:cli-turn', [sent], receive);
  const cancel = () => {
    port.postMessage('cancel');
    reject(new Error('CLI turn cancelled'));
  };
  // Nothing is awaited between the check of `busy` and this line, so two calls can't both get past
  // it. If `sendWithPort` throws, no key is left behind.
  busy.add(key);
  signal.addEventListener('abort', cancel);
  // Once the turn has settled, this rejection has no effect.
  void port.closed.then(() => reject(new Error('Lumivane window disconnected')));
  try {
    // Stands inside the `try` so that a hook that throws still frees the session and closes the
    // port.
    onInput(port.postMessage);
    return await promise;
  } finally {
    signal.removeEventListener('abort', cancel);
    busy.delete(key);
    port.close();
  }
}
