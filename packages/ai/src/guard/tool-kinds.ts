import { asText, type PermCall } from './levels.ts';
import { wordSet } from './shell/facts.ts';

export type MusicToolClass = 'read' | 'edit' | 'heavy' | 'propose';

export interface MusicToolSpecs {
  categories?: Partial<Record<'read' | 'edit' | 'heavy', string[]>>;
}

const PROPOSING_OPERATIONS = wordSet('install installMissing repair');
const STAGE_QUERIES = wordSet('status prompt brief brief_view mix_handbook');
export const MUSIC_READ_TOOL_NAMES = wordSet(
  'tessik_get_ir_view tessik_list_assets tessik_list_blobs tessik_probe_voicebank',
);
const MUSIC_EDITS = wordSet('tessik_write_bar_clip tessik_pitch_curve tessik_set_loop_mode tessik_set_references');

let musicSpecs: MusicToolSpecs = {};

/** From now on the engine's own categories class its tools. */
export function setMusicToolSpecs(specs: MusicToolSpecs): void {
  musicSpecs = specs;
}

/** Null for a tool that is not the music engine's. */
export function musicToolClass(name: string, input: Record<string, unknown> = {}): MusicToolClass | null {
  if (name === 'tessik_install_asset' || name === 'tessik_set_voice_conversion') return 'propose';
  if (name === 'tessik_library') return PROPOSING_OPERATIONS.has(asText(input.op)) ? 'propose' : 'read';
  if (name === 'tessik_describe') return 'read';
  if (name === 'tessik_stage') return STAGE_QUERIES.has(asText(input.action)) ? 'read' : 'edit';
  const specified = (['read', 'edit', 'heavy'] as const).find((kind) => musicSpecs.categories?.[kind]?.includes(name));
  if (specified) return specified;
  if (MUSIC_READ_TOOL_NAMES.has(name)) return 'read';
  if (MUSIC_EDITS.has(name)) return 'edit';
  return name.startsWith('tessik_') ? 'heavy' : null;
}

export const FILE_READS = wordSet('read_file list_dir glob grep');
export const FILE_WRITES = wordSet('write_file edit_file');

/**
 * Tools that only look, keep the agent's own books or ask by themselves. A tool that is not named here counts as a change.
 */
const FREE_TOOLS = wordSet(`todo_write skill exit_plan_mode plan_done compact_context read_app_guide web_search
  bash_output bash_watch bash_kill schedule_wakeup show_widget read_widget_guide
  context_compress context_decompress context_search context_status
  Skill ToolSearch TaskCreate TaskUpdate TaskList TaskGet TaskOutput TaskStop
  app_state app_search_notes app_list_sources app_read_source app_find_cards app_read_cards app_map_outline
  app_relations app_screenshot app_open app_thread_read
  read_page search_source search_cards read_cards view_map
  browser_tabs browser_open browser_read browser_screenshot browser_scroll browser_back
  desktop_apps desktop_observe desktop_screenshot
  phone_apps phone_observe phone_collect phone_find phone_screenshot phone_look`);

export const isFreeCall = ({ tool, input }: PermCall): boolean =>
  FREE_TOOLS.has(tool) ||
  (tool === 'desktop_screen' && input.action === 'status') ||
  musicToolClass(tool, input) === 'read';

/** These ask by themselves, where they are not refused. */
export const hasOwnCard = ({ tool, input }: PermCall): boolean =>
  /^browser_(?:click|type|press)$/.test(tool) || musicToolClass(tool, input) === 'propose';

export const actsOnApplication = (tool: string): boolean => /^(desktop|phone)_/.test(tool);

/** The folders of a glob pattern before its first wildcard. */
function globBase(pattern: string): string {
  const fixed = pattern.slice(0, pattern.search(/[*?[{(]|$/));
  return fixed.slice(0, Math.max(fixed.lastIndexOf('/'), fixed.lastIndexOf('\\')) + 1);
}

/** The paths that a file tool is pointed at, under whichever name its engine gives them; null for an unknown one. */
export function pathsOf({ tool, input }: PermCall): (string | null)[] {
  const given = [input.path, input.file_path, input.dir].map(asText).filter(Boolean);
  const paths = given.length > 0 ? given : tool === 'read_file' || FILE_WRITES.has(tool) ? [null] : ['.'];
  if (tool !== 'glob') return paths;
  const pattern = asText(input.pattern);
  const base = globBase(pattern);
  // What follows the first wildcard can still climb out, or start anew inside a brace list.
  if (/\.\.|[{,][/\\~]/.test(pattern.slice(base.length))) return [null];
  return [...paths, ...(/^([/\\~]|[a-z]:)/i.test(base) ? [base] : paths.map((path) => `${path}/${base}`))];
}
