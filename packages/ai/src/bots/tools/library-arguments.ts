import { mt } from '@lumivane/core/i18n';
import { IMPORT_EXT } from '../../library-tools/index.ts';
import type { Args } from './tool.ts';

export interface LibraryScope {
  /** Finds a collection by its id or name. */
  findSet(nameOrId: string): { id: string; name: string } | null | undefined;
  /** A path in the bot's folders, absolute. */
  resolvePath(path: string): string;
}

const MOST_FILES = 50;

/** They would bring something to the front of the owner's window. */
const OPENS = new Set(['app_create_set', 'app_create_map', 'app_add_cards', 'app_import_source']);
const WITHOUT_SET = new Set(['app_state', 'app_search_notes', 'app_create_set']);

const said = (value: unknown): string => (typeof value === 'string' ? value.trim() : '');
const listed = (value: unknown): unknown[] => (Array.isArray(value) ? value : value === undefined ? [] : [value]);

function fail(zh: string, en: string): never {
  throw new Error(mt(zh, en));
}

function importedPaths({ path, paths }: Args, resolve: LibraryScope['resolvePath']): string[] {
  const files = [path, ...listed(paths)].map(said).filter(Boolean);
  if (files.length === 0) fail('需要 path 或 paths（要导入的文件）', 'path or paths (the files to import) is required');
  if (files.length > MOST_FILES)
    fail(
      `一次最多导入 ${MOST_FILES} 份，分几次导入`,
      `At most ${MOST_FILES} files can be imported at once; import in several batches`,
    );
  return files.map((file) => {
    const ext = /\.([^./\\]+)$/.exec(file)?.[1]?.toLowerCase() ?? '';
    if (!IMPORT_EXT.has(ext))
      fail(`不支持导入 .${ext} 文件：${file}`, `Importing .${ext} files is not supported: ${file}`);
    return resolve(file);
  });
}

/** Without the label before an id and the title after it, with which the tools print it. */
const asPrinted = (label: 'map' | 'card', text: string): string =>
  new RegExp(`^${label}\\s*[:：]\\s*(.+?)\\s*(?:[「"“].*)?$`, 'is').exec(text)?.[1] ?? text;

/** A library tool's arguments as the library window takes them from a bot, which has no open collection of its own. */
export function appToolArgs(tool: string, given: Args, { findSet, resolvePath }: LibraryScope): Args {
  const { open: _, ...args } = given;
  if (OPENS.has(tool)) args.open = false;
  const named = said(args.set);
  if (!named && !WITHOUT_SET.has(tool))
    fail(
      '要写 set（集合 id，先用 app_state 查）',
      'set is required (the Collection id; look it up with app_state first)',
    );
  const set = named && (findSet(named)?.id ?? named);
  if (set) args.set = set;

  const inSet = (label: 'map' | 'card', value: unknown): string => {
    const path = asPrinted(label, said(value))
      .replaceAll('\\', '/')
      .replace(/^\/+|\/+$/g, '');
    const slash = path.indexOf('/');
    if (slash < 0) return label === 'card' && path ? `${set}/${path}` : path;
    const owner = path.slice(0, slash);
    if (owner !== set && findSet(owner)?.id !== set)
      fail(`${label}「${path}」不在集合 ${set} 里`, `${label} "${path}" is not in Collection ${set}`);
    return `${set}${path.slice(slash)}`;
  };
  if (set && said(args.map)) args.map = inSet('map', args.map);
  if (set && tool === 'app_update_card' && said(args.card)) args.card = inSet('card', args.card);
  if (set && tool === 'app_read_cards')
    args.cards = listed(args.cards)
      .map(said)
      .filter(Boolean)
      .map((card) => inSet('card', card));
  if (tool === 'app_import_source') {
    args.paths = importedPaths(args, resolvePath);
    delete args.path;
  }
  return args;
}
