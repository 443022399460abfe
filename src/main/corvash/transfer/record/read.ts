/*
 * Turns the window's record into history items, in chunks cut at the transfers. Entries are read
 * in order and go by their role to the reader for users or for answers; both append to the newest
 * chunk and add to shared counts of what was left out. An answer's tools become calls and results
 * that are paired by id. Malformed entries are counted or skipped, since the record's shape is not
 * guaranteed.
 */
import { isShowWidget, SHOW_WIDGET, W_MARK_RE } from '@lumivane/ai/widgets';
import { isRecord, type JsonRecord, listOf } from '@lumivane/core/formats';
import { emptyDropped, type HistoryItem, str } from '../../history/index.ts';

const SHELL_NAMES = ['bash', 'Bash', 'shell', 'exec_command', 'local_shell'];

/** The widget's source stays behind: its plain text and what the user set in it say what it showed. */
function widgetText({ fallback, state }: JsonRecord): string {
  const hasState = isRecord(state) && Object.keys(state).length > 0;
  // The cut at 1024 may split a surrogate pair; `toWellFormed` puts a replacement character in the
  // place of the half that is left.
  const settings = hasState ? `\n[state] ${JSON.stringify(state).slice(0, 1024).toWellFormed()}` : '';
  return (str(fallback) || '[widget]') + settings;
}

/**
 * Exit code 1 with the output "no" gives "[exit code 1]" and "no" on two lines. Code 0 is not
 * mentioned.
 */
function outputText({ exit, out, diff }: JsonRecord): string {
  const code = typeof exit === 'number' && exit !== 0 ? `[exit code ${exit}]` : '';
  return [code, str(out), str(diff)].filter(Boolean).join('\n') || '[output not shown in the app]';
}

function toolItems(entry: JsonRecord, id: string, cwd: string | undefined): HistoryItem[] {
  const [tool, detail] = [str(entry.name), str(entry.detail)];
  const widget = isShowWidget(tool) && isRecord(entry.widget) ? entry.widget : undefined;
  const failed = entry.status === 'err' || Boolean(widget?.err);
  const text = widget ? widgetText(widget) : outputText(entry);
  const result: HistoryItem = { kind: 'result', id, text, ...(failed && { isError: true }) };
  if (widget) return [{ kind: 'call', id, tool: SHOW_WIDGET, input: { detail: str(widget.title) } }, result];

  // A command that was clipped for showing is none that could be run again.
  const isCommand = SHELL_NAMES.includes(tool) && detail && !detail.endsWith('…');
  const call: HistoryItem = isCommand
    ? { kind: 'call', id, tool, shell: { command: detail, ...(cwd && { cwd }) } }
    : { kind: 'call', id, tool, input: detail ? { detail } : {} };
  // A tool that is still running has no result yet, so its call stands alone.
  return entry.status === 'run' ? [call] : [call, result];
}

function withWidgetTitles(text: string, tools: JsonRecord[]): string {
  // Text without this character returns untouched, so its own runs of empty lines stay. They are
  // only closed up below, where a marker that matches no widget may have left a gap.
  if (!text.includes('\uE000')) return text;
  const widgets = tools.map(({ widget }) => widget).filter(isRecord);
  return text
    .replace(W_MARK_RE, (_, id) => {
      const widget = widgets.find((each) => each.id === id);
      return widget ? `【${str(widget.title)}】` : '';
    })
    .replace(/\n{3,}/g, '\n\n');
}

/** A new chunk begins behind each transfer point, so the last one may be empty. The record comes unchecked. */
export function recordHistory(record: unknown, cwd?: string) {
  const chunks: HistoryItem[][] = [[]];
  const dropped = emptyDropped();
  let [turns, calls] = [0, 0];
  const add = (...items: HistoryItem[]) => chunks.at(-1)!.push(...items);

  function readUser({ text: given, images, auto }: JsonRecord): void {
    // `images` may be a count or a list. A negative count becomes 0, and so does NaN, by `|| 0`.
    const count = typeof images === 'number' ? Math.max(0, images) || 0 : listOf(images).length;
    dropped.imagesDropped += count;
    const text = [str(given), count && `[${count} image(s) not carried over]`].filter(Boolean).join('\n');
    // An entry with pictures alone still has the note as its text and counts as a turn. A blank
    // one does not.
    if (!text.trim()) return;
    add({ kind: 'user', text, ...(Boolean(auto) && { tag: 'auto' }) });
    turns++;
  }

  function readAnswer(entry: JsonRecord): void {
    if (entry.think) dropped.thinking++;
    const tools = listOf(entry.tools)
      .filter(isRecord)
      .filter(({ name }) => typeof name === 'string');
    for (const tool of tools) {
      if (tool.name === 'task') dropped.sidechain++;
      // The number runs on over all chunks, so no two calls of a record share an id.
      add(...toolItems(tool, `rec_${++calls}`, cwd));
    }
    for (const text of [...listOf(entry.plans).map(str), withWidgetTitles(str(entry.text), tools)])
      if (text.trim()) add({ kind: 'assistant', text });
  }

  for (const entry of listOf(record)) {
    if (!isRecord(entry)) {
      dropped.unknownRows++;
      continue;
    }
    if (entry.role === 'user') readUser(entry);
    else if (entry.role === 'assistant') readAnswer(entry);
    else dropped.unknownRows++;
    // This comes after the entry has been read, so the entry that carries the transfer closes the
    // old chunk. Two such entries in a row can leave an empty chunk between them, which keeps the
    // number of chunks at one more than the transfers.
    if (entry.xfer || isRecord(entry.kvrXfer)) chunks.push([]);
  }
  return { chunks, dropped, turns };
}
