// Writes a history as a new session that Claude Code resumes like one of its own. The rows say where they come from.
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import type { JsonRecord } from '@lumivane/core/formats';
import { namesIn, openRegular, statOf } from '../../regular-files/index.ts';
import { type HistoryItem, parseDataUrl, str } from '../history/index.ts';
import { OUR_ORIGIN, SYNTHETIC_MODEL } from './claude-chain.ts';
import { claudeHistoryInSteps } from './claude-history.ts';
import { createRowsFile } from './new-file.ts';
import { claudeSessionFile, physical } from './paths.ts';
import { parseJsonl, rowWith } from './rows.ts';
import { checkWords, risingStamps, shellOf } from './writing.ts';

const EMPTY_NOTE = '[Empty message]';
const LEADING_NOTE = '[Earlier conversation transferred from another harness]';
const NO_USAGE = { input_tokens: 0, output_tokens: 0, cache_creation_input_tokens: 0, cache_read_input_tokens: 0 };

type Item<Kind> = Extract<HistoryItem, { kind: Kind }>;

/** The API refuses an empty content and an empty text block. */
function userContent({ text, images = [] }: Item<'user'>): string | object[] {
  // Text of blanks alone counts as none.
  const hasText = /\S/.test(text);
  // A URL that does not parse as a data URL drops out here. A message that had nothing else
  // becomes the note for an empty one.
  const blocks = images
    .flatMap((url) => parseDataUrl(url) ?? [])
    .map(({ mediaType, data }) => ({ type: 'image', source: { type: 'base64', media_type: mediaType, data } }));
  if (blocks.length === 0) return hasText ? text : EMPTY_NOTE;
  return hasText ? [...blocks, { type: 'text', text }] : blocks;
}

function commandOf(call: Item<'call'>, root: string): string {
  const { command, cwd } = shellOf(call);
  // Both paths are resolved before they are compared, so a link and its target count as the same
  // folder and the command stays as it was.
  if (!cwd || cwd === root || physical(cwd) === physical(root)) return command;
  // Inside single quotes a quote must be closed, escaped and opened again: `/it's` becomes
  // `'/it'\''s'`.
  return `cd '${cwd.replaceAll("'", "'\\''")}' && ${command}`;
}

/**
 * Gives each of a source's call ids a distinct one that Claude Code accepts. It drops the result of a call whose id is
 * another call's with an underscore and a number added, so such an ending gets a hyphen.
 */
function toolIds(sources: string[]): Map<string, string> {
  const clean = (source: string) => `toolu_${source.replace(/[^\w-]/g, '_').slice(0, 60)}`;
  // All cleaned ids are known before the first is given out, so the check for a numbered ending
  // does not depend on the order of the calls.
  const cleaned = new Set(sources.map(clean));
  const given = new Map<string, string>();
  const taken = new Set<string>();
  for (const source of new Set(sources)) {
    // With a call `a_b` in the history, `a_b_7` becomes `toolu_a_b-7`; without one it stays
    // `toolu_a_b_7`.
    const base = clean(source).replace(/^(.*)_(\d+)$/, (whole, stem, n) =>
      cleaned.has(stem) ? `${stem}-${n}` : whole,
    );
    let id = base;
    // `a.b` and `a/b` both clean to `toolu_a_b`, so the second gets `toolu_a_b-2`. The hyphen
    // keeps the new id clear of the underscore ending too.
    for (let count = 2; taken.has(id); count++) id = `${base}-${count}`;
    given.set(source, id);
    taken.add(id);
  }
  return given;
}

interface ClaudeRowOpts {
  cwd: string;
  sessionId: string;
  version?: string;
  now: number;
}

export function* buildClaudeRows(
  items: HistoryItem[],
  { cwd, sessionId, version, now }: ClaudeRowOpts,
): Generator<JsonRecord> {
  // Spread last into each row, so nothing in `extra` can replace it. The entrypoint is what lets
  // the reader take these replies as real although they name the synthetic model.
  const tail = { userType: OUR_ORIGIN, entrypoint: OUR_ORIGIN, cwd, sessionId, version };
  const ids = toolIds(items.flatMap((item) => (item.kind === 'call' ? [item.id] : [])));
  // One stamper serves all rows, since each time must lie after the one before; it has to be
  // called in the order of the rows.
  const stamp = risingStamps(now);
  /** The uuid of each call's row, by the call's own id. */
  const callRows = new Map<string, string>();
  // Holds what the current item adds and is emptied after each one, so the generator does not pile
  // up a long history.
  const rows: JsonRecord[] = [];
  let parentUuid: string | null = null;
  let replies = 0;

  // The conversation has to open with a user's row, so a history that starts otherwise gets a note
  // in front. An empty history gets none.
  const leading: HistoryItem[] = items[0] && items[0].kind !== 'user' ? [{ kind: 'user', text: LEADING_NOTE }] : [];
  for (const item of [...leading, ...items]) {
    // One id per item is enough, because an item adds one row at most.
    const uuid = randomUUID();
    function add(type: string, message: object, extra?: object): void {
      const timestamp = stamp(item.at);
      rows.push({ parentUuid, isSidechain: false, type, message, uuid, timestamp, ...extra, ...tail });
      // The next row hangs on this one, which makes the file a single chain without forks. An item
      // that writes no row leaves the link as it was.
      parentUuid = uuid;
    }
    function addReply(block: object, reason: string): void {
      // Each reply gets an id of its own, such as `msg_0001` with 20 hex digits behind it. Rows
      // that share one would be read as parts of the same reply.
      const id = `msg_${String(++replies).padStart(4, '0')}${uuid.replaceAll('-', '').slice(0, 20)}`;
      const head = { id, type: 'message', role: 'assistant', model: SYNTHETIC_MODEL };
      add('assistant', { ...head, content: [block], stop_reason: reason, stop_sequence: null, usage: NO_USAGE });
    }

    if (item.kind === 'user') add('user', { role: 'user', content: userContent(item) });
    else if (item.kind === 'assistant') addReply({ type: 'text', text: item.text }, 'end_turn');
    else if (item.kind === 'call') {
      // Whatever the tool was called in the source, the call is written as a Bash command.
      const input = { command: commandOf(item, cwd) };
      addReply({ type: 'tool_use', id: ids.get(item.id), name: 'Bash', input }, 'tool_use');
      // Kept under the source's id, which the result also names. A result that comes before its
      // call, or has none, finds nothing here and is left out.
      callRows.set(item.id, uuid);
    } else if (callRows.has(item.id)) {
      const { id, text, isError = false } = item;
      const block = { type: 'tool_result', tool_use_id: ids.get(id), content: text, is_error: isError };
      // A failed command's text goes to stderr and a successful one's to stdout; the other stays
      // empty.
      const toolUseResult = { stdout: isError ? '' : text, stderr: isError ? text : '', interrupted: false };
      add('user', { role: 'user', content: [block] }, { toolUseResult, sourceToolAssistantUUID: callRows.get(id) });
    }
    yield* rows.splice(0);
  }
}

async function versionIn(path: string): Promise<string | undefined> {
  await using file = (await openRegular(path)).file;
  // One read of at most 64 KiB keeps a long session cheap to probe. Only the bytes that were read
  // are parsed, not the zeros behind them.
  const { buffer, bytesRead } = await file.read({ buffer: Buffer.alloc(65_536) });
  // Rows written by a transfer give an empty string, which fails the pattern, as does a version
  // with a suffix.
  return parseJsonl(buffer.subarray(0, bytesRead))
    .map(({ j }) => (j?.entrypoint === OUR_ORIGIN ? '' : str(j?.version)))
    .find((version) => /^\d+\.\d+\.\d+$/.test(version));
}

/** What the newest sessions that Claude Code wrote itself have recorded. */
async function latestClaudeVersion(configDir: string, count = 6): Promise<string | undefined> {
  const entries = (folder: string) => (namesIn(folder) ?? []).map((name) => join(folder, name));
  // The newest files come first. One that has vanished since the listing gets time 0 and sorts to
  // the end.
  const newest = entries(join(configDir, 'projects'))
    .flatMap(entries)
    .filter((path) => path.endsWith('.jsonl'))
    .map((path) => ({ path, changed: statOf(path)?.mtimeMs ?? 0 }))
    .sort((a, b) => b.changed - a.changed);
  for (const { path } of newest.slice(0, count)) {
    // A file that cannot be opened or read is passed over, and the next newest is tried.
    const version = await versionIn(path).catch(() => undefined);
    if (version) return version;
  }
  return undefined;
}

interface ClaudeWriteReq {
  configDir: string;
  root: string;
  /** Every call is a command, with its result right behind it. */
  items: HistoryItem[];
  /** Looked up when absent; null writes none. */
  version?: string | null;
}

export async function writeClaudeSession({ configDir, root, items, version: given }: ClaudeWriteReq) {
  // Runs before the lookup and the write, so refused items leave no file behind.
  checkWords(items);
  // The resolved folder names the session's place and stands in its rows, and the commands'
  // folders are compared with it.
  const [cwd, session] = [physical(root), randomUUID()];
  const version = given === undefined ? await latestClaudeVersion(configDir) : (given ?? undefined);
  // Collected in a list because the rows are used twice: for the file and for the history given
  // back.
  const rows = [...buildClaudeRows(items, { cwd, sessionId: session, version, now: Date.now() })];
  const file = claudeSessionFile(configDir, cwd, session);
  const size = await createRowsFile(file, rows);
  // Reads the rows from memory instead of the file, so the caller gets the history as a later
  // reading of the session would show it.
  const read = await claudeHistoryInSteps(rows.map((row) => rowWith(row)));
  return { session, file, ...size, read, ...(version && { version }), cwd };
}
