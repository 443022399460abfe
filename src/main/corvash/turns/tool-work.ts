import { homedir } from 'node:os';
import { isAbsolute, resolve } from 'node:path';
import { type Disk, filesChangedBy, readOnlyCommand } from '@lumivane/ai/guard';
import type { KvEvent, KvSubEvent } from '@lumivane/core/channels';
import { isInside, realOf, relativePath } from '../../workspace/index.ts';
import { blobIdOf, EDIT_ID_LENGTH, type Edit, type Span, type Work } from '../checkpoint/index.ts';
import { textOf } from '../streams/index.ts';

/** These change no file. */
const ONLY_LOOKING = new Set([
  ...['read_file', 'view_image', 'grep', 'glob', 'list_dir', 'web_search', 'web_fetch', 'todo_write'],
  ...['compact_context', 'show_widget', 'read_widget_guide', 'AskUserQuestion', 'plan_done'],
]);
const EDITS = new Set(['write_file', 'edit_file']);
/** An event may come a little later than what it tells of, and disks keep time roughly. */
const LAG_MS = 1000;
const AT_ONCE_MS = 20;
const LONGEST_PATH = 4096;

type ToolEvent = Extract<KvEvent | KvSubEvent, { type: 'tool_start' | 'tool_end' }>;

interface Call {
  at: number;
  after: number;
  names: string[];
  /** What it ran for before it waited for its approval. */
  before: Span[];
}

/** Notes when a turn's tools are at work in the project, and what they write there. */
export function createToolWork(root: string, disk?: Disk) {
  const real = realOf(root);
  const open = new Map<string, Call>();
  const ended: Span[] = [];
  /** By call, the files of an edit with what was there when it began, and again when it was allowed. */
  const begun = new Map<string, Map<string, Promise<string | null>[]>>();
  const edits = new Map<string, Promise<Edit>>();
  let lastEvent = Date.now();

  const inProject = (paths: string[]): string[] =>
    paths.flatMap((path) => {
      const file = realOf(resolve(root, path));
      return path && isInside(file, real) ? relativePath(real, file) || [] : [];
    });
  const idOf = (path: string) => blobIdOf(resolve(real, path), EDIT_ID_LENGTH).catch(() => null);

  function namesOf(args: Record<string, unknown>): string[] {
    const { command, cwd } = args;
    if (typeof command !== 'string') {
      const texts = Object.values(args).filter((value) => typeof value === 'string');
      return inProject(texts.filter((text) => text.length <= LONGEST_PATH && !text.includes('\n')));
    }
    const folder = isAbsolute(textOf(cwd)) ? textOf(cwd) : root;
    const around = { root: realOf(folder), home: homedir(), windows: process.platform === 'win32', disk };
    return inProject(filesChangedBy(command, around));
  }

  function beginEdit(id: string, files: string[]): void {
    begun.set(id, new Map(inProject(files).map((path) => [path, [idOf(path)]])));
  }

  /** Follows a file from one edit to the next. What else has written to it shows in between. */
  async function followed(
    last: Promise<Edit> | undefined,
    found: Promise<string | null>[],
    leaving: Promise<string | null>,
  ): Promise<Edit> {
    const [before, left, ...looks] = await Promise.all([last, leaving, ...found]);
    // The edit may have been quicker than a look at what it found.
    const former = looks.findLast((id) => id !== left);
    if (!before) return { left, ...(former !== undefined && { former }) };
    return { ...before, left, ...(former !== undefined && former !== before.left && { isMixed: true }) };
  }

  function endEdit(id: string, files: string[]): void {
    const found = begun.get(id);
    for (const path of new Set([...(found?.keys() ?? []), ...inProject(files)]))
      edits.set(path, followed(edits.get(path), found?.get(path) ?? [], idOf(path)));
  }

  function start(event: Extract<ToolEvent, { type: 'tool_start' }>, now: number): void {
    const { id, name, args, files = EDITS.has(name) ? [textOf(args.path)] : [] } = event;
    if (files.some(Boolean)) beginEdit(id, files);
    const isLooking = ONLY_LOOKING.has(name) || (name === 'bash' && readOnlyCommand(textOf(args.command)));
    if (!isLooking && !(EDITS.has(name) && files.some(Boolean)))
      open.set(id, { at: now, after: lastEvent, names: namesOf(args), before: [] });
  }

  function end({ id, isError, files = [] }: Extract<ToolEvent, { type: 'tool_end' }>, now: number): void {
    if (!isError && (begun.has(id) || files.length > 0)) endEdit(id, files);
    begun.delete(id);
    const call = open.get(id);
    if (!call) return;
    open.delete(id);
    // Some shells tell of a call only when it is done. It ran at some time since what they told before.
    const began = now - call.at < AT_ONCE_MS ? call.after : call.at;
    ended.push(...call.before, { start: began - LAG_MS, end: now + LAG_MS, names: call.names });
  }

  return {
    note(told: KvEvent): void {
      const now = Date.now();
      // A subagent may outlive the call that started it.
      const event = told.type === 'sub' ? told.ev : told;
      if (event.type === 'tool_start') start(event, now);
      else if (event.type === 'tool_end') end(event, now);
      lastEvent = now;
    },
    /** A call has waited since then for its approval, which has just been decided. Meanwhile it changed nothing. */
    waited(id: string, since: number): void {
      if (Date.now() - since > LAG_MS) begun.get(id)?.forEach((looks, path) => void looks.push(idOf(path)));
      const call = open.get(id);
      if (!call) return;
      const { at, names } = call;
      if (at < since) call.before.push({ start: at - LAG_MS, end: since + LAG_MS, names });
      call.at = call.after = Date.now();
    },
    /** Calls that never ended count up to now. */
    async work(): Promise<Work> {
      const running = [...open.values()].flatMap(({ at, names, before }) => [
        ...before,
        { start: at - LAG_MS, end: Date.now() + LAG_MS, names },
      ]);
      const known = await Promise.all(Array.from(edits, async ([path, edit]) => [path, await edit] as const));
      return { spans: [...ended, ...running], edits: new Map(known) };
    },
  };
}
