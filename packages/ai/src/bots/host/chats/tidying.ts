/*
 * Clears away old ended runs and old quiet chats. `keepTidy` plans a first pass after ten minutes
 * and further ones a day apart, and hands their cancel functions to `library.closing`. A pass
 * collects the times of both kinds, gets one limit from `oldestKept`, and removes what is older.
 */
import type { RunStatus } from '@lumivane/core/bots';
import { DEFAULT_HOST_SETTINGS } from '@lumivane/core/bots';
import { oldestKept } from '@lumivane/core/retention';
import type { VaultState } from '../engine.ts';
import { removeChat } from './chats.ts';

const DAY = 24 * 60 * 60_000;
/** Not while the application starts. */
const FIRST = 10 * 60_000;
const ENDED: RunStatus[] = ['done', 'failed', 'cancelled', 'expired'];

/** Removes ended runs, and routines' chats without news, that are older than what the owner keeps of the activity. */
async function tidy(library: VaultState): Promise<void> {
  const { host, vs, chats } = library;
  const { auditDays } = host.settings ?? DEFAULT_HOST_SETTINGS;
  const ended = await vs.runs.list({ status: ENDED });
  const quiet = Array.from(chats.values(), ({ chat }) => chat).filter((chat) => chat.quiet);
  // A run counts from its start, a chat from its last update, which is parsed so that both are
  // milliseconds.
  const times = [...ended.map(({ run }) => run.startedAt), ...quiet.map(({ updated }) => Date.parse(updated))];
  const oldest = oldestKept(times, auditDays, host.ports.clock.now());
  // What lies exactly on the limit stays. A removal that throws ends the pass, and the rest waits
  // for the next one.
  for (const { run } of ended) if (run.startedAt < oldest) await vs.runs.remove(run.id);
  for (const { id, updated } of quiet) if (Date.parse(updated) < oldest) await removeChat(library, id);
}

export function keepTidy(library: VaultState): void {
  const { clock, log } = library.host.ports;
  const run = () => void tidy(library).catch((error) => log('bot-tidy', String(error).slice(0, 300)));
  library.closing.push(clock.after(FIRST, run), clock.every(DAY, run));
}
