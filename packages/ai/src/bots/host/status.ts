/*
 * Derives what clients are told about each bot and about the whole host from the runs, cards and
 * notes held in memory. Changes of work come in through workChanged, which builds the state anew,
 * compares it with the one kept on the bot's entry and passes it to botChanged only if they
 * differ. The host summary is computed afresh on each such call and handed to the changed option,
 * whether or not the bot's state moved.
 */
import type { BotEvent, BotId, BotListEntry, BotPhrase, HostSummary } from '@lumivane/core/bots';
import { cutText, oneLine } from '../texts/index.ts';
import { type BotEntry, type Engine, isHeld, type VaultState } from './engine.ts';

const DUE_SOON = 10 * 60_000;
/** Characters of what a bot is at, in the list. */
const STEP = 100;

/**
 * The order is the precedence, and the first match wins: a bot with one run at work and a card
 * open reads needs-you, not working.
 */
function statusPhrase({ host, runs, cards }: VaultState, botId: BotId): BotPhrase | undefined {
  if (isHeld(host, botId)) return 'on-screen';
  if ([...cards.values()].some((card) => card.botId === botId)) return 'needs-you';
  if ([...host.screens.waits.values()].includes(botId)) return 'screen-busy';
  const statuses = [...runs.values()].filter((run) => run.botId === botId).map(({ status }) => status);
  if (statuses.includes('running')) return 'working';
  if (statuses.includes('queued')) return 'queued';
  if (statuses.includes('waiting-computer')) return 'waiting-computer';
  // A host that is stopped or in safe mode makes even an idle bot read paused.
  const isHalted = statuses.some((status) => status === 'paused' || status === 'interrupted');
  return isHalted || host.status !== 'ok' ? 'paused' : undefined;
}

function stateOf(library: VaultState, botId: BotId): BotListEntry['state'] {
  const atWork = [...library.runs.values()].filter(
    (run) => run.botId === botId && (run.status === 'running' || run.status === 'queued'),
  );
  const phrase = statusPhrase(library, botId);
  // The note can outlive its run, so the detail is shown only while the very run it names is still
  // running.
  const { runId = '', text: detail = '' } = library.doing.get(botId) ?? {};
  const isDoing = phrase === 'working' && detail !== '' && library.runs.get(runId)?.status === 'running';
  return { runs: atWork.length, ...(phrase && { phrase }), ...(isDoing && { detail }) };
}

export function listEntry(library: VaultState, { bot, mine, config, handover }: BotEntry): BotListEntry {
  return { bot, mine, state: stateOf(library, bot.id), ...(config && { config }), ...(handover && { handover }) };
}

/** Tells all clients how a bot stands now. */
export function botChanged(library: VaultState, entry: BotEntry, fresh?: true): void {
  const listed = listEntry(library, entry);
  // Kept even when the library is not active and nothing is sent, because workChanged measures the
  // next change against it.
  entry.state = listed.state;
  const event = { t: 'bot', ...listed, ...(fresh && { fresh }) } as const;
  if (library.active) library.host.clients.push(event, { botId: entry.bot.id, kind: 'state' });
}

/** Notes which of its steps a run has reached. */
export function noteStep(library: VaultState, botId: BotId, { runId, todos }: BotEvent & { t: 'todos' }): void {
  const step = todos.find(({ status }) => status === 'in_progress');
  library.doing.set(botId, { runId, text: cutText(oneLine(step?.content), STEP) });
  workChanged(library, botId);
}

/** After a change of a bot's runs or cards. */
export function workChanged(library: VaultState, botId: BotId): void {
  const entry = library.bots.get(botId);
  // Comparing as JSON depends on the order of keys, which holds because both states come from
  // stateOf.
  if (entry && JSON.stringify(stateOf(library, botId)) !== JSON.stringify(entry.state)) botChanged(library, entry);
  summaryChanged(library.host);
}

export function summaryOf({ current, status, settings, ports }: Engine): HostSummary {
  const runs = [...(current?.runs.values() ?? [])];
  // A run that begins is in no list yet, and its routine may have been the last thing to do.
  const beginning = [...(current?.liveRun.values() ?? [])].filter((run) => run === '');
  // Queued runs count as running only while the host is ok. With one running and two queued on a
  // stopped host, running is 1 (if none is beginning) and open is 3.
  const atWork = runs.filter((run) => run.status === 'running' || (run.status === 'queued' && status === 'ok'));
  // A next of 0 means nothing is due. Otherwise exactly ten minutes ahead still counts as soon,
  // and so does a time already past.
  const due = current?.due ?? { on: 0, next: 0 };
  return {
    running: beginning.length + atWork.length,
    pending: current?.cards.size ?? 0,
    status,
    open: runs.length,
    routines: due.on,
    dueSoon: due.next > 0 && due.next - ports.clock.now() <= DUE_SOON,
    dedicated: settings?.dedicated ?? false,
    expiring: current?.timers.size ?? 0,
  };
}

export const summaryChanged = (host: Engine): void => host.options.changed?.(summaryOf(host));
