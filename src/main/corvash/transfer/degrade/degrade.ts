/*
 * Turns a history into one that a target without the original tools can take: shell calls stay
 * calls, calls of other tools become assistant text, long outputs are cut and images over the
 * limits are dropped. A first pass pairs results with calls by id, so a result may stand anywhere
 * in the list. A second pass builds the new list in order through helpers that share the counters,
 * the image total and the list itself. `reportForText` then adjusts the report for a target that
 * takes no images.
 */
import { clipBytes, dataUrlBytes, type HistoryItem, type ItemOf, LIMITS } from '../../history/index.ts';

const NO_OUTPUT = '[no output was recorded]';
const SUMMARY_NOTE = '[Summary of the earlier conversation, produced by context compaction in the previous harness]';
const AUTO_NOTE = '[Automated message from the app, not typed by the user]';

export interface DegradeReport {
  /** By tool: the calls that became text. */
  degradedTools: Record<string, number>;
  truncatedOutputs: number;
  missingResults: number;
  imagesOverLimit: number;
  orphanResults: number;
}

type DegradeOpts = Partial<Pick<typeof LIMITS, 'toolOutputBytes' | 'imageBytes' | 'imagesTotalBytes'>>;

/** A code block that its content can't close. */
function fence(content: string, language = ''): string {
  // One backtick more than the longest run of three or more inside: a run of 4 gives a fence of 5,
  // and content without such a run gets 3.
  const ticks = '`'.repeat((content.match(/`{3,}/g) ?? []).reduce((most, run) => Math.max(most, run.length + 1), 3));
  return `${ticks}${language}\n${content}\n${ticks}`;
}

const timed = (at: number | undefined) => at !== undefined && { at };

/**
 * Afterwards every call is a command with its result right behind it, any other tool reads as the assistant's text,
 * and no two such texts follow each other.
 */
export function degrade(items: readonly HistoryItem[], options: DegradeOpts = {}) {
  const { toolOutputBytes, imageBytes, imagesTotalBytes } = { ...LIMITS, ...options };
  const counts = { truncatedOutputs: 0, missingResults: 0, imagesOverLimit: 0, orphanResults: 0 };
  const tools = new Map<string, number>();
  // Serves twice: here it tells which results have a call, and in the last loop an id is removed
  // once its call is handled.
  const unhandled = new Set(items.flatMap((item) => (item.kind === 'call' ? item.id : [])));
  const results = new Map<string, ItemOf<'result'>>();
  for (const item of items) {
    if (item.kind !== 'result') continue;
    // The first result for an id wins. A later one is ignored, but not counted as an orphan.
    if (!unhandled.has(item.id)) counts.orphanResults++;
    else if (!results.has(item.id)) results.set(item.id, item);
  }

  function clip(text: string): string {
    const [kept, cut] = clipBytes(text, toolOutputBytes);
    if (cut === 0) return text;
    counts.truncatedOutputs++;
    return `${kept}\n[... truncated ${cut} bytes]`;
  }

  let imagesSoFar = 0;
  function admitImage(url: string): boolean {
    const size = dataUrlBytes(url);
    // Images are admitted in order and a refused one uses up nothing, so a smaller one after it
    // may still fit.
    const fits = size !== undefined && size <= imageBytes && imagesSoFar + size <= imagesTotalBytes;
    if (fits) imagesSoFar += size;
    else counts.imagesOverLimit++;
    return fits;
  }

  const degraded: HistoryItem[] = [];

  function addUser({ images = [], ...item }: ItemOf<'user'>): void {
    const kept = images.filter(admitImage);
    const note = item.tag ? `${item.tag === 'summary' ? SUMMARY_NOTE : AUTO_NOTE}\n` : '';
    degraded.push({ ...item, text: note + item.text, ...(kept.length > 0 && { images: kept }) });
  }

  function addText(text: string, at: number | undefined): void {
    const last = degraded.at(-1);
    // Changes the item in place, which leaves the input alone because assistant items in
    // `degraded` are created only here. The joined text keeps the time of its first part.
    if (last?.kind === 'assistant') last.text += `\n\n${text}`;
    else degraded.push({ kind: 'assistant', text, ...timed(at) });
  }

  function addCall(call: ItemOf<'call'>): void {
    const { id, tool, input = '', at } = call;
    const result = results.get(id);
    if (!result) counts.missingResults++;
    const text = result ? clip(result.text) : NO_OUTPUT;
    if (call.shell) {
      const error = result?.isError && { isError: result.isError };
      // A command without a recorded result still gets one, with the call's time.
      degraded.push(call, { kind: 'result', id, text, ...error, ...timed(result?.at ?? at) });
      return;
    }

    tools.set(tool, (tools.get(tool) ?? 0) + 1);
    const isText = typeof input === 'string';
    const shown = clip(isText ? input : JSON.stringify(input, null, 2));
    const lines = [
      `[Earlier tool call from the previous session, shown as text because this tool is not available here: ${tool}]`,
      ...(shown ? [fence(shown, isText ? '' : 'json')] : []),
      result?.isError ? '[Tool result (error)]' : '[Tool result]',
      fence(text || NO_OUTPUT),
    ];
    addText(lines.join('\n'), at);
  }

  // A second call with the same id finds it already removed and is dropped. Results match no
  // branch, since `addCall` places the paired ones.
  for (const item of items) {
    if (item.kind === 'user') addUser(item);
    else if (item.kind === 'assistant') addText(item.text, item.at);
    else if (item.kind === 'call' && unhandled.delete(item.id)) addCall(item);
  }
  const report: DegradeReport = { degradedTools: Object.fromEntries(tools), ...counts };
  return { items: degraded, report };
}

/** The report of a road that carries only text, and so loses the pictures that were within the limits too. */
export function reportForText({ items, report }: { items: HistoryItem[]; report: DegradeReport }): DegradeReport {
  const images = items.flatMap((item) => (item.kind === 'user' && item.images) || []).length;
  return { ...report, imagesOverLimit: report.imagesOverLimit + images };
}
