// Brings a history into Codex: as a new rollout that it resumes like one of its own, or appended to an open thread.
import { randomBytes } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { isRecord, type JsonRecord } from '@lumivane/core/formats';
import { parse as parseToml } from 'smol-toml';
import { FallbackPortable, type HistoryItem, str } from '../history/index.ts';
import { OUR_ORIGIN } from './claude-chain.ts';
import { createCodexHistory } from './codex-history.ts';
import { createRowsFile } from './new-file.ts';
import { rowWith } from './rows.ts';
import { checkWords, nothingToTransfer, risingStamps, shellOf } from './writing.ts';

const DEFAULT_PROVIDER = 'openai';
/**
 * These need no entry under `model_providers` to be accepted below.
 */
const BUILTIN_PROVIDERS = [DEFAULT_PROVIDER, 'ollama', 'lmstudio', 'amazon-bedrock'];
/** The most that the model's service accepts. */
const CALL_ID_MAX = 64;

/** An item of the Responses API. */
type RespItem = { type: string } & Record<string, unknown>;

/**
 * Addresses other than embedded pictures are left out, both for the model and for the interface.
 */
const imagesOf = ({ images = [] }: { images?: string[] }) => images.filter((url) => url.startsWith('data:image/'));

/** Gives the item that the model sees for one history item after another; nothing for a result without its call. */
function responsesConverter(root: string): (item: HistoryItem) => RespItem | undefined {
  const callIds = new Map<string, string>();
  const taken = new Set<string>();

  // The same source gives the same id again, which ties a result to its call. Two sources can
  // become equal through replacing and cutting. For 70 times `é` plus `a` or `b` the base has 76
  // characters and both are cut to the same 64; the second then becomes 62 of them plus `_2`.
  function callIdOf(source: string): string {
    const base = `call_${source.replace(/[^\w-]/g, '_')}`;
    const ending = (suffix: string) => base.slice(0, CALL_ID_MAX - suffix.length) + suffix;
    let id = callIds.get(source) ?? ending('');
    for (let count = 2; !callIds.has(source) && taken.has(id); count++) id = ending(`_${count}`);
    callIds.set(source, id);
    taken.add(id);
    return id;
  }

  return (item) => {
    if (item.kind === 'user') {
      const images = imagesOf(item).map((url) => ({ type: 'input_image', image_url: url }));
      return { type: 'message', role: 'user', content: [{ type: 'input_text', text: item.text }, ...images] };
    }
    if (item.kind === 'assistant')
      return { type: 'message', role: 'assistant', content: [{ type: 'output_text', text: item.text }] };
    if (item.kind === 'result') {
      // Only calls enter the map, so a result has to come after its call to be kept.
      const id = callIds.get(item.id);
      return id === undefined ? undefined : { type: 'function_call_output', call_id: id, output: item.text };
    }
    const { command: cmd, cwd } = shellOf(item);
    // The folder is left out where it equals the thread's own.
    const args = JSON.stringify({ cmd, ...(cwd && cwd !== root && { workdir: cwd }) });
    return { type: 'function_call', name: 'exec_command', arguments: args, call_id: callIdOf(item.id) };
  };
}

/** What Codex's own interface shows of an item. */
function eventOf(item: HistoryItem): object | undefined {
  if (item.kind === 'assistant') return { type: 'agent_message', message: item.text };
  // Calls and results get no event of their own.
  if (item.kind !== 'user') return undefined;
  const images = imagesOf(item);
  const rest = { kind: 'plain', text_elements: [], local_images: [] };
  return { type: 'user_message', message: item.text, ...(images.length > 0 && { images }), ...rest };
}

interface RolloutOpts {
  id: string;
  cwd: string;
  version?: string;
  provider: string;
  now: number;
}

/**
 * Yields the session's row first, then for each item what the model sees and what the interface
 * shows. One `stamp` and one converter serve the whole run, as both carry state from item to item.
 */
function* rolloutRows(items: HistoryItem[], { id, cwd, version, provider, now }: RolloutOpts): Generator<JsonRecord> {
  const stamp = risingStamps(now);
  const convert = responsesConverter(cwd);
  // The session takes the time of the first item that has one.
  const timestamp = stamp(items.find(({ at }) => at)?.at);
  const origin = { originator: OUR_ORIGIN, cli_version: version || `${OUR_ORIGIN}-1`, source: OUR_ORIGIN };
  const meta = { id, timestamp, cwd, ...origin, model_provider: provider };
  yield { timestamp, type: 'session_meta', payload: meta };
  for (const item of items) {
    const [seen, shown] = [convert(item), eventOf(item)];
    // The model's row goes before the event. `createCodexHistory` then already knows of the
    // message when the event arrives and does not collect it a second time.
    if (seen) yield { timestamp: stamp(item.at), type: 'response_item', payload: seen };
    if (shown) yield { timestamp: stamp(item.at), type: 'event_msg', payload: shown };
  }
}

/** Nothing when Codex would refuse a thread of the provider in force, or the text is no TOML. */
export function providerFromToml(text: string): string | undefined {
  // A value of the wrong type counts as an empty table, so the lookups below need no checks.
  const tableOf = (value: unknown) => (isRecord(value) ? value : {});
  try {
    const config = parseToml(text, { integersAsBigInt: 'asNeeded' });
    const profile = tableOf(tableOf(config.profiles)[str(config.profile)]);
    // The chosen profile goes before the top level, and that before the default.
    const provider = str(profile.model_provider) || str(config.model_provider) || DEFAULT_PROVIDER;
    // A provider that is neither built in nor defined in the file gives nothing: `mine` needs a
    // `model_providers.mine`.
    return [...BUILTIN_PROVIDERS, ...Object.keys(tableOf(config.model_providers))].find((id) => id === provider);
  } catch {
    return undefined;
  }
}

/**
 * No config file means the default. Another failure to read it gives nothing, because the provider
 * in force is then unknown.
 */
const codexProviderOf = (home: string): Promise<string | undefined> =>
  readFile(join(home, 'config.toml'), 'utf8').then(providerFromToml, ({ code }) =>
    code === 'ENOENT' ? DEFAULT_PROVIDER : undefined,
  );

function uuidv7(time: number): string {
  const bytes = randomBytes(16);
  // The time fills the first six bytes, highest first, so ids sort by their millisecond. The rest
  // stays random but for the marks set below.
  bytes.writeUIntBE(time % 2 ** 48, 0, 6);
  // The upper half of this byte is the version, 7: `0xab` becomes `0x7b`. In byte 8 the two
  // highest bits are the variant: `0xff` becomes `0xbf`.
  bytes[6] = (bytes[6]! & 0x0f) | 0x70;
  bytes[8] = (bytes[8]! & 0x3f) | 0x80;
  return bytes.toString('hex').replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-');
}

/** Codex names folders and file by the local time. */
function rolloutPath(home: string, thread: string, time: number): string {
  const at = new Date(time);
  const two = (part: number) => String(part).padStart(2, '0');
  // `getMonth` counts from 0. The padding to two digits keeps names in the order of time, on which
  // the search for the newest file relies.
  const day = [String(at.getFullYear()), two(at.getMonth() + 1), two(at.getDate())];
  const clock = [at.getHours(), at.getMinutes(), at.getSeconds()].map(two);
  return join(home, 'sessions', ...day, `rollout-${day.join('-')}T${clock.join('-')}-${thread}.jsonl`);
}

interface CodexWriteReq {
  home: string;
  /** As Codex is given it: links stay unresolved. */
  root: string;
  /** Every call is a command. */
  items: HistoryItem[];
  version?: string;
}

/**
 * Words and provider are checked before a file is made, so a refusal leaves nothing behind.
 */
export async function writeCodexRollout({ home, root, items, version }: CodexWriteReq) {
  checkWords(items);
  const provider = await codexProviderOf(home);
  if (!provider) throw new FallbackPortable('provider');
  const now = Date.now();
  const session = uuidv7(now);
  const history = createCodexHistory();
  // The iterator's `map` is lazy: a row reaches `history` when the file's writer draws it.
  // `finish` may therefore be called only after `createRowsFile` is done. Its result, `read`,
  // tells what a reader finds in the new file, which can be less than `items`.
  const rows = rolloutRows(items, { id: session, cwd: root, version, provider, now }).map((row) => {
    history.add(rowWith(row));
    return row;
  });
  const file = rolloutPath(home, session, now);
  const size = await createRowsFile(file, rows);
  return { session, file, ...size, read: history.finish(), provider, ...(version && { version }) };
}

type Request = (method: 'thread/inject_items', params: object) => Promise<unknown>;

/** The thread must be open. The model sees the items, but they are no turns of the thread. Gives their number. */
export async function injectViaRpc(request: Request, threadId: string, history: HistoryItem[], root: string) {
  // One converter serves the whole list, since the ids of calls have to be known when their
  // results come. Results without a call are left out and not counted in the number returned.
  const items = history.map(responsesConverter(root)).filter((item) => item !== undefined);
  if (items.length === 0) throw nothingToTransfer();
  await request('thread/inject_items', { threadId, items });
  return items.length;
}
