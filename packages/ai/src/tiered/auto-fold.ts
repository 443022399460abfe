// Past the hard limit the oldest parts are folded, whether or not the model heeds its reminders.
import { mt } from '@lumivane/core/i18n';
import { type AssistantMessage, type Fold, type Message, textOf } from '../messages/index.ts';
import { cut, mechanicalSummary, serialize } from './excerpts.ts';
import { foldState, type History, makeBlock, type Range, withFolds } from './folds.ts';
import {
  compressibleRanges,
  LISTED_RANGES,
  MIN_RANGE,
  protectedZone,
  spanOf,
  type Unit,
  unitProtected,
  unitsOf,
} from './ranges.ts';
import { hardLimit, RESERVE, recentFor, sumTokens, USUAL_WINDOW } from './sizes.ts';
import { emergencyText, nudgeMsg, PHILOSOPHY, tieredView, type ViewOptions } from './view.ts';

/** Shares of the hard limit. */
const TARGET = 0.6;
const LEAST_SAVING = 0.2;

const SUMMARY_PER_UNIT = 60;
const MAX_SUMMARY = 4096;
const SUMMARY_SYSTEM =
  'You are a context compression assistant. Summarize the conversation excerpt so that work can continue without it. Output only the summary.';

export interface PrepareOptions extends ViewOptions {
  /** Folds even below the hard limit. */
  force?: boolean;
  complete?(request: {
    system: string;
    prompt: string;
    maxTokens: number;
    signal?: AbortSignal;
  }): Promise<AssistantMessage>;
  /** The model's own limit. */
  maxOutput?: number;
  signal?: AbortSignal;
  onAuto?(phase: 'start' | 'done', before?: number, after?: number): void;
}

/** The provider's last count of a request, divided by our estimate of it. */
export function calibration(history: History, window: number, growth?: number): number {
  for (let at = history.length - 1, oldest = Math.max(0, foldState(history).lastFoldAt); at > oldest; at--) {
    const message = history[at];
    if (message.role !== 'assistant' || !message.usage || ['error', 'aborted'].includes(message.stopReason)) continue;
    const reported = message.usage.input + message.usage.cacheRead + message.usage.cacheWrite;
    if (!reported) continue;
    return Math.min(2.5, Math.max(0.5, reported / tieredView(history.slice(0, at), { window, growth }).size));
  }
  return 1;
}

/** The oldest unfolded ranges that save so much. With `tight`, only the last step and the user's last message stay. */
export function pickAuto(history: History, wanted: number, window: number, tight: boolean) {
  const units = unitsOf(history, foldState(history));
  const zone = tight ? protectedZone(history, units, 0, 1) : protectedZone(history, units, recentFor(window));
  const groups: Unit[][] = [[]];
  let saving = 0;
  for (const unit of units) {
    if (saving >= wanted) break;
    if (unit.block || unitProtected(unit, zone)) groups.push([]);
    // A system message stays in the view, so it saves nothing.
    else if (history[unit.from].role !== 'system') {
      groups.at(-1)!.push(unit);
      saving += Math.max(0, unit.tokens - SUMMARY_PER_UNIT);
    }
  }
  return { ranges: groups.flatMap((group) => spanOf(history, group)), saving };
}

export function pickAutoRanges(history: History, wanted: number, window: number): Range[] {
  const usual = pickAuto(history, wanted, window, false);
  return (usual.saving >= wanted ? usual : pickAuto(history, wanted, window, true)).ranges;
}

/** False while a summary would be no shorter than all that could be folded. */
export const isWorthFolding = (history: History, window: number): boolean =>
  pickAuto(history, MIN_RANGE, window, true).saving >= MIN_RANGE;

async function summaryOf(history: History, range: Range, window: number, options: PrepareOptions): Promise<string> {
  const { complete, maxOutput = 0, signal } = options;
  const excerpt = cut(serialize(history, range, 2500), Math.max(20_000, 3 * (window - RESERVE)));
  const language = mt(
    '用中文写（代码、路径、标识符照原样）。',
    'Write in English (keep code, paths and identifiers as they are).',
  );
  const reply = await complete?.({
    system: SUMMARY_SYSTEM,
    prompt: `${PHILOSOPHY()}\n${language}\n\n<excerpt>\n${excerpt}\n</excerpt>`,
    maxTokens: maxOutput > 0 ? Math.min(MAX_SUMMARY, maxOutput) : MAX_SUMMARY,
    signal,
  }).catch(() => undefined);
  const isWhole = reply && !reply.errorMessage && !['error', 'length', 'aborted'].includes(reply.stopReason);
  return (isWhole && textOf(reply, '').trim()) || cut(mechanicalSummary(history, range), 8000);
}

/** The view for the next request. When `committed`, the caller keeps `raw`: its last message carries the new `blocks`. */
export async function tieredPrepare(history: History, options: PrepareOptions = {}) {
  const { growth, force, onAuto } = options;
  const window = options.window && options.window > 0 ? options.window : USUAL_WINDOW;
  const [factor, limit] = [calibration(history, window, growth), hardLimit(window)];
  let { view, size } = tieredView(history, { window, growth });
  const before = Math.round(size * factor);
  const raw: Message[] = [...history];
  const blocks: Fold[] = [];

  const wanted = Math.max(
    Math.ceil((size * factor - Math.floor(TARGET * limit)) / factor),
    Math.floor((LEAST_SAVING * limit) / factor),
  );
  const ranges = force || size * factor > limit ? pickAutoRanges(history, wanted, window) : [];
  if (ranges.length > 0) {
    onAuto?.('start');
    const state = foldState(history);
    for (const range of ranges) {
      const summary = await summaryOf(history, range, window, options);
      const id = `b${state.seq + blocks.length + 1}`;
      blocks.push(makeBlock(history, state, range, { id, topic: mt('自动折叠', 'auto-folded'), summary, by: 'auto' }));
    }
    raw.push(withFolds(raw.pop()!, blocks));
    ({ view, size } = tieredView(raw, { window, growth }));
    onAuto?.('done', before, Math.round(size * factor));
  }

  if (size * factor > Math.min(0.8 * window, limit)) {
    const offered = compressibleRanges(raw, undefined, window, LISTED_RANGES);
    if (offered.length > 0) view.push(nudgeMsg(emergencyText(offered), Date.now()));
  }
  return { view, raw, blocks, committed: blocks.length > 0, size: Math.round(sumTokens(view) * factor), before };
}
