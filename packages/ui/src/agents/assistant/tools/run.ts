/*
 * Carries out one tool call of the assistant, from the conversation key and tool name to a reply.
 * The set comes from the conversation, not from the arguments. The chat must be open and its
 * proposals settled before the tool runs, as the tools read and extend that list. A plain text
 * answer is wrapped as a success; errors go on to the caller.
 */
import type { ToolReply } from '@lumivane/core/channels';
import { mt } from '@lumivane/core/i18n';
import { openChat, proposalsSettled, splitKey } from '../../chat/index.ts';
import { readMeant, resolveSetRef } from '../../library-tools/index.ts';
import type { PageToolCall } from '../../page-tools/index.ts';
import type { CardTool } from './call.ts';
import { readCards, readPage, searchCards, searchSource, viewMap } from './looking.ts';
import { createCard, deleteNode, moveNode, updateCard } from './proposing.ts';

/**
 * The keys are the names that calls arrive with, and the tools' own messages mention some of them,
 * such as `view_map`.
 */
const TOOLS: Record<string, CardTool> = {
  read_page: readPage,
  search_source: searchSource,
  search_cards: searchCards,
  read_cards: readCards,
  view_map: viewMap,
  create_card: createCard,
  update_card: updateCard,
  move_node: moveNode,
  delete_node: deleteNode,
};

/** Runs one of the reading assistant's tools, in the collection that its conversation belongs to. */
export async function runCardTool({ key, name, args }: PageToolCall): Promise<ToolReply> {
  const set = resolveSetRef(splitKey(key).collection);
  if (!(await openChat(set, splitKey(key).chatId, true)))
    throw new Error(mt('这段对话已经不在了', 'This conversation is gone'));
  await proposalsSettled(key);
  await readMeant({ ...args, set });
  const answer = await TOOLS[name]!({ key, set, args });
  return typeof answer === 'string' ? { ok: true, text: answer } : answer;
}
