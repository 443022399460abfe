// Each conversation has a session of the tool, so that its refs and its pointer are its own.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type AdEnvelope, adFailure, NOT_DELIVERED } from '@lumivane/ai/desktop';
import type { DesktopSettings } from '@lumivane/core/channels';
import { mt } from '@lumivane/core/i18n';
import { saveFileNow } from '../../save/index.ts';
import type { DesktopPaths, RunOpts } from '../ports.ts';
import type { Host } from './host.ts';
import type { KeyState } from './keys.ts';
import { isLate, waitUntil } from './waiting.ts';

/** The tool takes 128 bytes. */
const LONGEST_NAME = 120;

export const endedErr = (): Error =>
  new Error(mt('这段对话的电脑操作已经结束了', 'Computer use for this conversation has ended'));

/**
 * Control characters go first, then the name is cut by UTF-8 bytes without splitting a character.
 * `size` counts bytes and `end` counts string units: after the 3 bytes of `jx-`, 39 characters of
 * 3 bytes each make exactly 120 and stay, and the next one is dropped.
 */
export function sessionName(key: string): string {
  const name = `jx-${key}`.replace(/[\u0000-\u001f\u007f]/g, '');
  let [size, end] = [0, 0];
  for (const character of name) {
    size += Buffer.byteLength(character);
    if (size > LONGEST_NAME) break;
    end += character.length;
  }
  return name.slice(0, end);
}

export interface SessionDeps {
  host: Pick<Host, 'run' | 'epoch'>;
  paths(): DesktopPaths;
  settings(): DesktopSettings;
  log(...values: unknown[]): void;
}

export function createSessions({ host: { run, epoch }, paths, settings, log }: SessionDeps) {
  const file = () => join(paths().dir, 'sessions.json');
  let cleaned: Promise<void> | undefined;

  // A missing or damaged file counts as an empty list, so it can't keep a session from starting.
  function listed(): string[] {
    try {
      const ids: unknown = JSON.parse(readFileSync(file(), 'utf8'));
      return Array.isArray(ids) ? ids.filter((id) => typeof id === 'string') : [];
    } catch {
      return [];
    }
  }

  function list(ids: string[]): void {
    try {
      saveFileNow(file(), JSON.stringify(ids));
    } catch (error) {
      log('sessions.json', String(error));
    }
  }

  /** What an earlier run has left holds texts of other programs. */
  async function clean(): Promise<void> {
    for (const id of listed()) await run(['session', 'end', id], { timeoutMs: 10_000 });
    if (listed().length > 0) list([]);
    await run(['session', 'gc', '--ended'], { timeoutMs: 15_000 });
  }

  async function cursorOn(session: string, limits: Pick<RunOpts, 'signal' | 'by'> = {}): Promise<void> {
    const { pointer } = paths();
    const look = pointer
      ? ['--image', pointer, '--hotspot', '10,2', '--pointer-image', pointer, '--pointer-hotspot', '10,2']
      : [];
    const args = ['cursor-overlay', 'enable', ...look, '--no-highlight', '--no-ripple', '--travel-ms', '30,60'];
    const { ok, error } = await run(args, { ...limits, session, timeoutMs: 10_000 });
    if (!ok) log('cursor', error?.code);
  }

  async function start(state: KeyState): Promise<string | undefined> {
    // The cleaning runs once per process and must finish before the first new id is listed,
    // because it ends the listed sessions and empties the list. If it fails, the start goes on.
    cleaned ??= clean();
    await cleaned.catch(() => {});
    const args = ['session', 'start', '--no-trace', '--name', sessionName(state.key)];
    const { ok, data, error } = await run(args, { timeoutMs: 15_000 });
    const id = ok ? (data as { session_id?: string } | undefined)?.session_id : undefined;
    if (!id) {
      log('session-start', error?.code);
      // Forgetting the failed start lets the next command try again. The present one gets
      // undefined and runs without a session.
      state.session = undefined;
      return undefined;
    }
    list([...listed(), id]);
    if (settings().cursor && !state.dead) {
      state.cursorEpoch = epoch();
      await cursorOn(id).catch(() => {});
    }
    return id;
  }

  async function sessionOf(state: KeyState): Promise<string | undefined> {
    if (state.dead) throw endedErr();
    // The promise is stored, not the id, so commands that arrive together wait for one start and
    // do not open a session each.
    state.session ??= start(state);
    return state.session;
  }

  /** The session for a command; null when that must not be sent any more. */
  async function readyIn(state: KeyState, limits: Pick<RunOpts, 'signal' | 'by'>): Promise<string | undefined | null> {
    if (isLate(limits)) return null;
    const opening = sessionOf(state);
    await waitUntil(opening, limits);
    if (isLate(limits)) {
      // The start goes on for later commands although this one gives up. The empty handler keeps a
      // later failure from becoming an unhandled rejection.
      opening.catch(() => {});
      return null;
    }
    const session = await opening;
    // A changed epoch means that the pointer was drawn for another host and has to be drawn again.
    // An undefined one means that it was never drawn here.
    const isGone = state.cursorEpoch !== undefined && state.cursorEpoch !== epoch();
    if (session && isGone && settings().cursor) {
      // Set before the wait, so that a second command does not draw the pointer as well. If time
      // runs out meanwhile, -1 marks it as still to be drawn.
      state.cursorEpoch = epoch();
      await cursorOn(session, limits);
      if (isLate(limits)) {
        state.cursorEpoch = -1;
        return null;
      }
    }
    return session;
  }

  async function runIn(state: KeyState, args: string[], options: RunOpts = {}): Promise<AdEnvelope> {
    const session = await readyIn(state, options);
    if (session === null) return adFailure(args[0] ?? 'unknown', 'ABORTED', 'aborted before start', NOT_DELIVERED);
    const answer = await run(args, { ...options, session });
    const hasEnded = answer.error?.code === 'INVALID_ARGS' && answer.error.details?.kind === 'session_ended';
    if (!hasEnded || !session || state.dead) return answer;
    // Another command may have replaced the ended session already. Only if the stored one is still
    // the one that ended is it dropped; otherwise the retry uses the newer one. There is one
    // retry, and its answer stands.
    if ((await state.session) === session) state.session = undefined;
    return run(args, { ...options, session: await sessionOf(state) });
  }

  /** Ends the session of a conversation that is over. */
  async function endSession({ session }: KeyState): Promise<void> {
    const id = await session?.catch(() => undefined);
    if (!id) return;
    await run(['session', 'end', id], { timeoutMs: 10_000 });
    // The list is read again after the wait, so ids added in the meantime are kept.
    list(listed().filter((other) => other !== id));
  }

  return { sessionOf, readyIn, runIn, cursorOn, endSession };
}
