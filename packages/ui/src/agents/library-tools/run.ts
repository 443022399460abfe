import type { AppToolName } from '@lumivane/ai/library-tools';
import type { ToolReply } from '@lumivane/core/channels';
import { mt, tx } from '@lumivane/core/i18n';
import { isVibeKey, sessionOf, splitKey } from '../chat/index.ts';
import type { PageToolCall } from '../page-tools/index.ts';
import { noteForgotten } from './known-cards.ts';
import { type Args, library } from './library.ts';
import { readMeant } from './read-meant.ts';
import { targets } from './targets.ts';
import * as cards from './tools/cards.ts';
import * as collections from './tools/collections.ts';
import * as looking from './tools/looking.ts';
import * as reading from './tools/reading.ts';
import * as relations from './tools/relations.ts';
import * as searching from './tools/searching.ts';
import * as sources from './tools/sources.ts';
import { lines, textArg } from './wording.ts';

type LibraryTool = (args: Args, reader: string) => string | Promise<string | ToolReply>;

/** The main process takes screenshots itself. */
const DECLARED: Record<Exclude<AppToolName, 'app_screenshot'>, LibraryTool> = {
  app_state: looking.state,
  app_search_notes: searching.searchNotes,
  app_list_sources: reading.listSources,
  app_read_source: reading.readSource,
  app_find_cards: searching.findCardsText,
  app_read_cards: looking.readCards,
  app_map_outline: looking.mapOutline,
  app_relations: relations.relations,
  app_open: looking.open,
  app_create_set: collections.createSet,
  app_import_source: sources.importSource,
  app_source_folder: sources.sourceFolder,
  app_move_sources: sources.moveSources,
  app_rename_source: sources.renameSource,
  app_delete_sources: sources.deleteSources,
  app_rename: collections.rename,
  app_create_map: collections.createMap,
  app_add_cards: cards.addCards,
  app_update_card: cards.updateCard,
  app_move_node: cards.moveNode,
  app_delete_nodes: cards.deleteNodes,
  app_relate: relations.relate,
  app_relation_view: relations.relationView,
  app_undo: (args) => collections.revert(false, args),
  app_redo: () => collections.revert(true),
};

// The last is asked before a card is shown; no model has it.
const TOOLS = new Map<string, LibraryTool>(Object.entries({ ...DECLARED, app_targets: targets }));

/** Has the cards read that a call is about, and gives what the answer must say when some can't be. */
async function readFor(name: string, args: Args): Promise<string | false> {
  const isAboutAll = name === 'app_find_cards' && !textArg(args.set);
  if (!isAboutAll) await readMeant(args);
  else
    try {
      // What is known of all cards tells their tags and sources.
      await (textArg(args.query) ? library().readTexts() : library().read());
    } catch {
      return tx('书库还没读完，结果可能不全。');
    }
  return false;
}

/**
 * Runs a tool on this window's library, without asking anybody. `reader` is the conversation that calls, where it is known.
 * What it throws is a text for the model.
 */
export async function runLibraryTool(name: string, args: Args, reader = ''): Promise<ToolReply> {
  const tool = TOOLS.get(name);
  if (!tool) throw new Error(mt(`没有这个工具：${name}`, `There is no such tool: ${name}`));
  const remark = await readFor(name, args);
  const result = await tool(args, reader);
  return typeof result === 'string' ? { ok: true, text: lines(result, remark) } : result;
}

/** The keys under which the socket's clients call, and the hub's shells for a chat; no chat id has this form. */
const OUTSIDE_KEY = /^ext::(?:[0-9a-f]{12}$|kvr-(.*))/;

/** Whether a conversation may have read cards before this window was open. A copy has what the first one read. */
function isOlder(key: string): boolean {
  const { created = '', messages } = sessionOf(key);
  const opened = performance.timeOrigin;
  return Date.parse(created) < opened || messages.some(({ started = opened }) => started < opened);
}

/** Runs a conversation's call. The reading assistant means its own collection, wherever the user has gone meanwhile. */
export async function runForChat({ key, name, args }: PageToolCall): Promise<ToolReply> {
  const outside = OUTSIDE_KEY.exec(key);
  if (args.remembers || isOlder(outside?.[1] ?? key)) noteForgotten(key);
  if (outside) return runLibraryTool(name, args, key);
  if (!isVibeKey(key))
    return runLibraryTool(name, { ...args, set: textArg(args.set) || splitKey(key).collection }, key);
  const beside = name === 'app_open' && looking.openBesideChat(key, args);
  return beside ? { ok: true, text: beside } : runLibraryTool(name, args, key);
}
