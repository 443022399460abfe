/*
 * Requests about chats, groups and cards are mapped here to the functions that carry them out.
 * Each entry takes the current library from the host; many only pass the request on, while the
 * others read the parameters, change the live chat and store it. An unknown or unfit request ends
 * in a HostError whose code the caller can act on.
 */
import type { BotChat } from '@lumivane/core/bots';
import { answerCard } from '../cards.ts';
import { chatContext } from '../context.ts';
import { chatOf, currentLibrary, ownBotOf, saveChat } from '../engine.ts';
import { followRun } from '../followed-runs.ts';
import { HostError, idOf, numberOf, textOf, wholeOf } from '../params.ts';
import type { Handlers } from '../requests.ts';
import { chatChanged, noteChat } from './chat-log.ts';
import { isUnused, removeChat } from './chats.ts';
import { createGroup, updateGroup } from './groups.ts';
import { queuedIn } from './inbox.ts';
import { newChat } from './live-chats.ts';
import { changeQueue, sendMessage } from './messages.ts';
import { searchChats } from './search.ts';
import { setStopped, stopChat } from './stop-chat.ts';
import { keepWidgetState } from './widget-states.ts';

const TAIL = 200;
const TAIL_MAX = 2000;
const TITLE = 80;

export const chatRequests: Handlers = {
  'chat.send': (host, params, client) => sendMessage(currentLibrary(host), client, params),

  'chat.queue': (host, params) => changeQueue(currentLibrary(host), params),

  async 'chat.stop'(host, { chatId, runId, zarize }) {
    const library = currentLibrary(host);
    // With this parameter only the one delegated conversation is stopped. The chat is not marked
    // as stopped, and its own run goes on.
    if (zarize !== undefined) {
      const { chat } = chatOf(library, idOf(chatId));
      return host.options.stopZarize?.(library.v, undefined, chat.id, idOf(zarize));
    }
    const live = chatOf(library, idOf(chatId));
    await setStopped(library, live, true);
    if (queuedIn(library, live.chat.id).length > 0) noteChat(library, live);
    await stopChat(library, live.chat.id, idOf(runId) || undefined);
  },

  async 'chat.resume'(host, { chatId, runId }) {
    const library = currentLibrary(host);
    const { chat } = chatOf(library, idOf(chatId));
    const id = idOf(runId);
    // A run id is accepted only together with the chat it belongs to. An unknown run and a run of
    // another chat both give 'not-found'.
    if (library.runs.get(id)?.chatId !== chat.id) throw new HostError('not-found');
    // Nothing is resumed unless the host is 'ok'. That case and a run that cannot be resumed both
    // end in 'conflict', and the run is followed only once it is really going.
    const going = host.status === 'ok' ? await library.rt.resume(id) : undefined;
    if (!going) throw new HostError('conflict');
    followRun(library, chat.id, going);
    return { runId: going.runId };
  },

  'chat.context': (host, { chatId }) => chatContext(currentLibrary(host), idOf(chatId)),
  'chat.widgetState': (host, params) => keepWidgetState(currentLibrary(host), params),

  async 'chats.create'(host, { botId }): Promise<BotChat> {
    const library = currentLibrary(host);
    const { id } = ownBotOf(library, idOf(botId)).bot;
    // A chat nobody has used is handed out again, so asking several times for a new chat does not
    // pile up empty ones.
    const unused = [...library.chats.values()].find((live) => live.chat.botId === id && isUnused(live));
    if (unused) return unused.chat;
    const live = newChat(library, id);
    await saveChat(library, live);
    return live.chat;
  },

  async 'chats.update'(host, { chatId, title, pinned, archived }) {
    const library = currentLibrary(host);
    const live = chatOf(library, idOf(chatId));
    const { chat } = live;
    if (title !== undefined) {
      // Trimming comes before the cut to 80 characters, so leading spaces do not use up the title.
      // A refused title throws before pinned and archived are touched, so the chat stays as it
      // was.
      const name = textOf(title, 400).trim().slice(0, TITLE);
      if (!name) throw new HostError('invalid', 'title');
      chat.title = name;
    }
    // Absent leaves the flag alone, true sets it, and any other value removes it.
    if (pinned !== undefined) chat.pinned = pinned === true ? true : undefined;
    if (archived !== undefined) chat.archived = archived === true ? true : undefined;
    await chatChanged(library, live);
    return chat;
  },

  async 'chats.tail'(host, params) {
    const library = currentLibrary(host);
    const { chat } = chatOf(library, idOf(params.chatId));
    const limit = wholeOf(params.limit, 1, TAIL_MAX, TAIL);
    const [after, before] = [numberOf(params.after), numberOf(params.before)];
    // One line more than wanted is read, just to learn whether there are more. For a limit of 200,
    // 201 lines are asked for; if all of them come, more is true and one is cut off below.
    const range = { ...(after !== undefined && { after }), ...(before !== undefined && { before }), limit: limit + 1 };
    const events = await library.vs.chats.events(chat.botId, chat.id, range);
    const more = events.length > limit;
    // The surplus line is dropped at the far end of the reading direction. Going forward from
    // after, the oldest lines are kept so that the reader can go on without a gap; otherwise the
    // newest are kept.
    return { events: after === undefined ? events.slice(-limit) : events.slice(0, limit), more };
  },

  'groups.create': (host, params) => createGroup(currentLibrary(host), params),
  'groups.update'(host, params) {
    const library = currentLibrary(host);
    return updateGroup(library, chatOf(library, idOf(params.chatId)), params);
  },

  'chats.remove': (host, { chatId }) => removeChat(currentLibrary(host), idOf(chatId)),
  'chats.search': (host, params) => searchChats(currentLibrary(host), params),
  'cards.answer': (host, params, client) => answerCard(currentLibrary(host), client, params),
};
