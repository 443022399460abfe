// Which of the endpoint's tools read and which write. A name in no table is a destructive write that only the computer
// may approve: a new tool is asked about once too often rather than never.
import { MUSIC_READ_TOOL_NAMES, musicToolClass } from '@lumivane/ai/guard';

export type McpToolClass = 'read' | 'write';

export const READ_TOOLS = [
  ...['app_state', 'app_search_notes', 'app_list_sources', 'app_read_source', 'app_find_cards', 'app_read_cards'],
  ...['app_map_outline', 'app_relations', 'app_screenshot', 'app_open'],
];
const KVR_READ_TOOLS = ['app_thread_read', 'show_widget', 'read_widget_guide'];

/** `app_relation_view` only looks like a view: the mode that it switches is synced and can be undone. */
export const WRITE_TOOLS = [
  ...['app_create_set', 'app_import_source', 'app_source_folder', 'app_move_sources', 'app_rename_source'],
  ...['app_delete_sources', 'app_rename', 'app_create_map', 'app_add_cards', 'app_update_card', 'app_move_node'],
  ...['app_delete_nodes', 'app_relate', 'app_relation_view', 'app_undo', 'app_redo'],
];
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
