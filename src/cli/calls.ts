// From a subcommand and its words to the library tool that it stands for.
import { resolve } from 'node:path';
import { isRecord } from '../agent-socket/index.ts';
import { type Options, parsePosInt } from './arguments.ts';
import { CliError, t, usageError } from './texts.ts';

type Args = Record<string, unknown>;
type Call = [tool: string, args: Args];

/**
 * The empty text counts as missing too, which is what joining no words gives.
 */
function required(value: string | undefined, zh: string, en: string): string {
  if (!value) throw usageError(t(`缺少${zh}`, `Missing ${en}`));
  return value;
}

/** A word that was ignored would seem to have done something. */
function refuse(word: string | undefined): void {
  if (word !== undefined) throw usageError(t(`多余的参数：${word}`, `Unexpected argument: ${word}`));
}

/** For what is said by options alone. */
const wordless =
  (callOf: (options: Options) => Call) =>
  ([word]: string[], options: Options): Call => {
    // Looking at the first word is enough, since one extra word already refuses the call.
    refuse(word);
    return callOf(options);
  };

/**
 * Makes a batch of one card. An empty text does not count as content, so `--title=` alone is
 * refused.
 */
function addCard({ set, map, parent, title, excerpt, note, color, tags }: Options): Call {
  if (!title && !excerpt && !note)
    throw new CliError(
      t('至少给 --title、--excerpt 或 --note 之一', 'Give at least one of --title, --excerpt or --note'),
    );
  // `a,,\tb` gives `a` and `b`: flatMap drops the empty list that a blank tag turns into. Without
  // `--tags` the result is undefined rather than an empty list.
  const tagList = typeof tags === 'string' ? tags.split(',').flatMap((tag) => tag.trim() || []) : undefined;
  return ['app_add_cards', { set, map, parent_node: parent, cards: [{ title, excerpt, note, color, tags: tagList }] }];
}

function jsonObject(text: string): Args {
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    throw new CliError(t('参数不是合法的 JSON', 'Arguments are not valid JSON'));
  }
  if (!isRecord(value)) throw new CliError(t('参数要是一个 JSON 对象', 'Arguments must be a JSON object'));
  return value;
}

/**
 * With `-` the JSON is read from standard input to its end, which spares the caller the quoting of
 * a shell; setEncoding keeps a letter whole that falls across two chunks. The JSON is checked
 * before the extra word, so an object that the shell split at a space is reported as invalid JSON.
 */
async function anyTool([tool, json = '{}', word]: string[]): Promise<Call> {
  const name = required(tool, '工具名', 'tool name');
  const text = json === '-' ? (await process.stdin.setEncoding('utf8').toArray()).join('') : json;
  const args = jsonObject(text);
  refuse(word);
  return [name, args];
}

const SUBCOMMANDS: Record<string, (words: string[], options: Options) => Call | Promise<Call>> = {
  state: wordless(() => ['app_state', {}]),
  sets: wordless(() => ['app_state', {}]),
  // Words are joined by spaces, so a query of several words needs no quotes.
  search: (words, { set, limit, mode }) => [
    'app_search_notes',
    { query: required(words.join(' '), '查询', 'query'), set, limit: parsePosInt(limit, 'limit'), mode },
  ],
  // Without words the query is undefined, so that cards can be found by set, tag or source alone.
  find: (words, { set, tag, source, limit }) => [
    'app_find_cards',
    { query: words.join(' ') || undefined, set, tag, source, limit: parsePosInt(limit, 'limit') },
  ],
  'new-set': (words, { open }) => [
    'app_create_set',
    { name: required(words.join(' '), '集合名字', 'collection name'), open: open === true },
  ],
  // The first word is the set and the others are files, still as typed; absolutize resolves them
  // later.
  import([set, ...paths], { folder }) {
    required(set, '集合', 'collection');
    required(paths[0], '文件', 'file');
    return ['app_import_source', { set, paths, folder }];
  },
  'add-card': wordless(addCard),
  outline: wordless(({ set, map }) => ['app_map_outline', { set, map }]),
  undo: wordless(() => ['app_undo', {}]),
  redo: wordless(() => ['app_redo', {}]),
  call: anyTool,
};

/** Options that were not given are undefined, and so are not sent. */
export async function toCall(name: string, positionals: string[], options: Options): Promise<Call> {
  // A plain lookup would also find inherited names such as `constructor`.
  if (!Object.hasOwn(SUBCOMMANDS, name)) throw usageError(t(`没有这个命令：${name}`, `Unknown command: ${name}`));
  return SUBCOMMANDS[name]!(positionals, options);
}

/** The application does not know this process's folder; it does expand `~`. */
export function absolutize(tool: string, args: Args): Args {
  if (tool !== 'app_import_source') return args;
  // In the folder `/work`, `a.md` becomes `/work/a.md`. The empty text does not match and stays
  // empty, where resolve would turn it into the folder itself.
  const absolute = (path: unknown) => (typeof path === 'string' && /^[^~]/.test(path) ? resolve(path) : path);
  const { path, paths } = args;
  return { ...args, path: absolute(path), paths: Array.isArray(paths) ? paths.map(absolute) : paths };
}
