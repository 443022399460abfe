// Which of the endpoint's tools read and which write. A name in no table is a destructive write that only the computer
// may approve: a new tool is asked about once too often rather than never.
import { MUSIC_READ_TOOL_NAMES, musicToolClass } from '@lumivane/ai/guard';
import type { AppToolName } from '@lumivane/ai/library-tools';

export type McpToolClass = 'read' | 'write';

const APP_TOOLS: Readonly<Record<AppToolName, McpToolClass>> = {
  app_state: 'read',
  app_search_notes: 'read',
  app_list_sources: 'read',
  app_read_source: 'read',
  app_find_cards: 'read',
  app_read_cards: 'read',
  app_map_outline: 'read',
  app_relations: 'read',
  app_screenshot: 'read',
  app_open: 'read',
  app_create_set: 'write',
  app_import_source: 'write',
  app_source_folder: 'write',
  app_move_sources: 'write',
  app_rename_source: 'write',
  app_delete_sources: 'write',
  app_rename: 'write',
  app_create_map: 'write',
  app_add_cards: 'write',
  app_update_card: 'write',
  app_move_node: 'write',
  app_delete_nodes: 'write',
  app_relate: 'write',
  // It only looks like a view: the mode that it switches is synced and can be undone.
  app_relation_view: 'write',
  app_undo: 'write',
  app_redo: 'write',
};
const toolsOf = (kind: McpToolClass) => Object.entries(APP_TOOLS).flatMap(([name, own]) => (own === kind ? name : []));
export const READ_TOOLS = toolsOf('read');
export const WRITE_TOOLS = toolsOf('write');
const KVR_READ_TOOLS = ['app_thread_read', 'show_widget', 'read_widget_guide'];
const DESTRUCTIVE_TOOLS = ['app_delete_sources', 'app_delete_nodes'];
/** It can read this computer's files into the synced library. */
const LOCAL_ONLY_WRITE_TOOLS = ['app_import_source'];

const reads = new Set([...READ_TOOLS, ...KVR_READ_TOOLS, ...MUSIC_READ_TOOL_NAMES, 'tessik_describe']);
const writes = new Set(WRITE_TOOLS);

export const isReadTool = (name: string): boolean => reads.has(name) && !writes.has(name);
export const isKnownTool = (name: string): boolean => reads.has(name) || writes.has(name);
export const isDestructiveTool = (name: string): boolean => DESTRUCTIVE_TOOLS.includes(name) || !isKnownTool(name);

/** The music engine's tools ask for themselves, once their arguments are checked; the shell's own question would be a second one. */
export const asksItself = (name: string): boolean => name.startsWith('tessik_');

const classifyTool = (name: string): McpToolClass => (isReadTool(name) ? 'read' : 'write');

/** A music tool is classed by what this very call asks of it. */
export function classifyCall(name: string, args: Record<string, unknown>): McpToolClass {
  const music = name.startsWith('tessik_') && musicToolClass(name, args);
  if (!music) return classifyTool(name);
  return music === 'read' ? 'read' : 'write';
}

/** Whether some call of the tool is a read. */
export const mayRead = (name: string): boolean =>
  isReadTool(name) || name === 'tessik_stage' || classifyCall(name, {}) === 'read';

/** Codex runs a tool unasked when it is annotated as read-only. */
export const toolAnnotations = (name: string) =>
  isReadTool(name) ? { readOnlyHint: true } : { readOnlyHint: false, destructiveHint: isDestructiveTool(name) };

/** A phone may approve `read` and `edit`, which can be undone. */
export function phoneClassOf(name: string): 'read' | 'edit' | 'local' {
  if (isReadTool(name)) return 'read';
  return isDestructiveTool(name) || LOCAL_ONLY_WRITE_TOOLS.includes(name) ? 'local' : 'edit';
}

export function phoneLocalWhy(name: string): 'delete' | 'import' | 'unknown' {
  if (DESTRUCTIVE_TOOLS.includes(name)) return 'delete';
  return LOCAL_ONLY_WRITE_TOOLS.includes(name) ? 'import' : 'unknown';
}
