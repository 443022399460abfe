/*
 * Turns what the stores and the platform know into text replies: JSON for lists and counts,
 * Markdown for a conversation. `lookInto` chooses by `action` and first deals with those that need
 * no session. The rest open the session through `resumedChat` and work with its key.
 */
import type { DelegatedTurn } from '@lumivane/core/channels';
import { useAppStore } from '../../frame/app/index.ts';
import { type ChatMessage, sessionOf } from '../chat/index.ts';
import { chatPlaces } from '../chat-places/index.ts';
import { transcriptMarkdown } from '../thread/index.ts';
import { reloadChatList, reloadProjects, useVibeStore } from '../zarize/index.ts';
import { resumedChat } from './task.ts';

const MOST_TEXT = 20_000;
const MOST_FOUND = 50;

/** The message with which the turn after these begins; the end when there are no more. */
export function endOfTurns(messages: readonly ChatMessage[], turns = Number.POSITIVE_INFINITY): number {
  let begun = 0;
  // Steered messages belong to the running turn and do not count. With `turns` at 1 and the
  // messages user, assistant, steered user, user, the count passes 1 at index 3, which is the
  // result.
  const end = messages.findIndex(({ role, steered }) => role === 'user' && !steered && ++begun > turns);
  return end < 0 ? messages.length : end;
}

/** The project's sessions whose title or first question has these words, as a JSON list. */
export async function listSessions(project: string, words = '*'): Promise<string> {
  await reloadChatList();
  // The words are sought as one phrase, ignoring case, and `*` lets every title through.
  const wanted = words === '*' ? '' : words.toLowerCase();
  const rows = useVibeStore
    .getState()
    .chats.filter((chat) => chat.project === project && !chat.archived && /^[a-z0-9]{8}$/.test(chat.id))
    .filter(({ title, opening = '' }) => `${title}\n${opening}`.toLowerCase().includes(wanted))
    .map(({ id, title, opening, updated }) => ({ id, title: title || opening || id, updated }));
  return JSON.stringify(rows);
}

async function stopBackground(key: string): Promise<string> {
  const agent = useAppStore.getState().platform!.agent!;
  // Both lists are fetched before anything is stopped, and the count in the reply comes from them.
  // Two running jobs, one finished job, one sub and one run give 4. If one of the stops fails, the
  // whole call fails and no count is returned.
  const [jobs, { subs, runs }] = await Promise.all([agent.bgJobs(key), agent.delegated(key)]);
  const running = jobs.filter(({ running: isRunning }) => isRunning);
  await Promise.all([
    ...running.map(({ id }) => agent.bgKill(key, id)),
    ...subs.map((call) => agent.stopSub(key, call)),
    ...runs.map((run) => agent.workflowStop(run)),
  ]);
  return JSON.stringify({ stopped: running.length + subs.length + runs.length });
}

async function capabilities(): Promise<string> {
  const shells = await useAppStore.getState().platform!.agent!.corvash.catalog();
  return JSON.stringify({
    engines: [
      { id: 'zazeduz', name: 'Revazez' },
      { id: 'lightning', name: 'Reruvovid' },
      ...chatPlaces.engines.map(({ id, name }) => ({ id, name })),
    ],
    shells: shells.map(({ id, name }) => ({ id, name })),
  });
}

/** Answers what a bot asks about sessions and projects, without starting a turn. */
export async function lookInto(
  { action, upTo }: DelegatedTurn,
  project: string,
  session: string | undefined,
  query: string,
): Promise<string> {
  // `listSessions` returns JSON text, so it is parsed again to keep the first 50 rows and still
  // give valid JSON.
  if (action === 'find') return JSON.stringify(JSON.parse(await listSessions(project, query)).slice(0, MOST_FOUND));
  if (action === 'capabilities') return capabilities();
  if (action === 'projects') {
    await reloadProjects();
    return JSON.stringify(useVibeStore.getState().projects.map(({ name, path }) => ({ name, path })));
  }
  // The actions above work without a session; from here on one is required.
  if (!session) throw new Error('Invalid session ID');
  const key = await resumedChat(session, project, true);
  if (action === 'stop_background') return stopBackground(key);
  const { title = '', messages } = sessionOf(key);
  // `upTo` limits the turns from the start, and the cut then keeps the end: of 25,000 characters
  // the first 5,000 are dropped. Without `upTo` all the turns are taken.
  return transcriptMarkdown(title, messages.slice(0, endOfTurns(messages, upTo))).slice(-MOST_TEXT);
}
