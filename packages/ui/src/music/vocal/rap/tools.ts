/*
 * Holds the state of the rap tools in one store and runs the engine tools that change or examine
 * rapped notes. The functions read their settings from the store or their arguments, call a
 * project tool, and put the parsed answer back or show its message as a toast. An answer that is
 * missing altogether is passed over in silence. `busy` marks a running pattern, slope or mode
 * change; loading patterns and analyzing leave it alone. Two values live outside the store: the
 * abort controller of the latest pattern run, and the pitches that notes lost when they were
 * rapped.
 */
import { tx } from '@lumivane/core/i18n';
import type { FlowPattern, VocalMode } from '@lumivane/core/music';
import { create } from 'zustand';
import { useAppStore } from '../../../frame/app/index.ts';
import { commitEdit } from '../../edits/index.ts';
import { rollController } from '../../roll/current.ts';
import { capability, tryProjectTool } from '../../session/index.ts';
import {
  type FlowPlan,
  flowApplyArgs,
  type MicroTiming,
  type RapAnalysisResult,
  readFlowPatterns,
  readFlowPlan,
  readRapAnalysis,
} from './patterns.ts';

export interface AppliedFlow {
  /** How many syllables left the grid, and by how many ticks at most. */
  micro: { n: number; max: number } | null;
  dryRun: boolean;
  /**
   * Null when the answer gives neither a count nor a list of note ids.
   */
  notes: number | null;
  warnings: string[];
  /** Of a dry run. */
  planned: FlowPlan['planned'];
}

interface RapTools {
  patterns: readonly FlowPattern[];
  patternId: string | null;
  replace: boolean;
  micro: MicroTiming;
  busy: 'apply' | 'mode' | null;
  /**
   * Emptied when a new run starts, so that an old result does not stand beside a running one.
   */
  applied: AppliedFlow | null;
  analysis: RapAnalysisResult | null;
}

export const useRapTools = create<RapTools>()(() => ({
  patterns: [],
  patternId: null,
  replace: false,
  micro: { swing: null, pocket: null, jitter: null, seed: null },
  busy: null,
  applied: null,
  analysis: null,
}));

type Fields = Record<string, unknown>;
const set = useRapTools.setState;
const say = (message: string) => useAppStore.getState().showToast(message);

export async function loadFlowPatterns(): Promise<void> {
  const answer = await tryProjectTool('tessik_flow_pattern', { action: 'list' });
  if (answer?.ok) set({ patterns: readFlowPatterns(answer.r) });
  else if (answer) say(answer.message);
}

const numberOf = (value: unknown) => (typeof value === 'number' ? value : null);

/**
 * Takes the loosely typed answer apart field by field. Without a numeric `count` there is no
 * `micro` at all, while a missing `max` becomes 0. Issues without a message are left out of the
 * warnings.
 */
function readApplied(result: Fields, dryRun: boolean): AppliedFlow {
  const { notes, noteIds, micro, issues } = result;
  const { count, max } = (micro ?? {}) as Fields;
  const n = numberOf(count);
  return {
    micro: n === null ? null : { n, max: numberOf(max) ?? 0 },
    dryRun,
    planned: dryRun ? readFlowPlan(result).planned : [],
    notes: numberOf(notes) ?? (Array.isArray(noteIds) ? noteIds.length : null),
    warnings: Array.isArray(issues) ? issues.flatMap((issue) => (issue?.message ? String(issue.message) : [])) : [],
  };
}

/**
 * Belongs to the latest pattern run and stays set after it has ended.
 */
let running: AbortController | null = null;

/** Gives the syllables of a range the chosen pattern's rhythm. */
export async function applyFlowPattern(
  trackId: string,
  startBar: number,
  endBar: number,
  dryRun: boolean,
): Promise<void> {
  // Settings are taken once, before the wait, so changes made in the meantime do not affect this
  // run. With no pattern chosen it returns before `busy` is touched.
  const { patternId, replace, micro } = useRapTools.getState();
  if (patternId === null) return;
  const controller = new AbortController();
  running = controller;
  set({ busy: 'apply', applied: null });
  const args = flowApplyArgs({ patternId, trackId, startBar, endBar, replace, dryRun, micro });
  const answer = await tryProjectTool('tessik_flow_pattern', args, { signal: controller.signal });
  // A run that ends after a newer one has started must not clear the newer one's `busy`.
  if (running === controller) set({ busy: null });
  // A failure is reported unless this run was cancelled, since the user already knows of that.
  if (answer?.ok) {
    set({ applied: readApplied(answer.r, dryRun) });
    // Waits a frame so that the roll can take in the changed notes first. A dry run leaves the
    // view where it is.
    if (!dryRun) requestAnimationFrame(() => rollController()?.view.revealPitches());
  } else if (answer && !controller.signal.aborted) say(answer.message);
}

export const cancelFlowPattern = (): void => running?.abort();

/**
 * On failure the previous analysis stays in the store.
 */
export async function analyzeRap(trackId: string, startBar: number, endBar: number): Promise<void> {
  const answer = await tryProjectTool('tessik_flow_pattern', { action: 'analyze', trackId, startBar, endBar });
  if (answer?.ok) set({ analysis: readRapAnalysis(answer.r) });
  else if (answer) say(answer.message);
}

/** Lets the rapped words of a range rise, or fall below 0, by so many semitones a beat. */
export async function setRapSlope(
  trackId: string,
  startBar: number,
  endBar: number,
  semitonesPerBeat: number,
): Promise<void> {
  set({ busy: 'mode' });
  const args = { trackId, rapSlope: semitonesPerBeat, select: { bars: { startBar, endBar } } };
  const answer = await tryProjectTool('tessik_sculpt_vocal', args);
  set({ busy: null });
  // `notes` is read from a successful answer alone. A count of 0 gets its own message, because the
  // call went through but found no rapped syllable in the range.
  const { notes } = answer?.ok ? answer.r : ({} as Fields);
  if (answer && !answer.ok) say(answer.message);
  else if (answer) say(notes === 0 ? tx('这个范围里没有说唱音节') : tx('改了 {n} 个音', { n: Number(notes) }));
}

/** The pitches that notes had before they were rapped. */
const droppedPitches = new Map<string, number>();

/** Sets how notes are sung. `need_pitch` asks for the pitch of notes that have none. */
export async function setRapMode(
  trackId: string,
  noteIds: readonly string[],
  mode: VocalMode,
  midiPitch?: number,
): Promise<'ok' | 'need_pitch' | 'failed'> {
  // Returns before `busy` is set, so nothing has to be undone.
  if (noteIds.length === 0) return 'failed';
  set({ busy: 'mode' });
  // The `finally` below clears `busy` on each way out, including the early returns and a thrown
  // error.
  try {
    // Without a singer the notes just remember it.
    if (!capability('singing')) {
      // This path goes through an ordinary edit and sends neither `midiPitch` nor the remembered
      // pitches.
      const commands = [{ cmd: 'setNoteProps' as const, noteIds: [...noteIds], vocalMode: mode }];
      return (await commitEdit(commands, tx('唱法'))) ? 'ok' : 'failed';
    }
    // The whole memory of dropped pitches goes along, not just that of `noteIds`. `midiPitch` is
    // compared with undefined so that pitch 0 is still sent.
    const answer = await tryProjectTool('tessik_sculpt_vocal', {
      trackId,
      noteIds,
      mode,
      ...(midiPitch !== undefined && { pitch: { midiPitch } }),
      droppedPitch: Object.fromEntries(droppedPitches),
    });
    // `need_pitch` is handed back without a toast, so the caller can ask for a pitch and call
    // again with `midiPitch`.
    if (!answer?.ok) {
      if (answer?.code === 'rap.need_pitch') return 'need_pitch';
      if (answer) say(answer.message);
      return 'failed';
    }
    // Pitches the engine reports as dropped are kept for a later return to normal singing. The
    // deletion has to follow this merge: otherwise an id named in the same answer would be
    // remembered again.
    const { droppedPitch } = (answer.r.rap ?? {}) as Fields;
    for (const [id, pitch] of Object.entries((droppedPitch ?? {}) as Fields))
      if (typeof pitch === 'number') droppedPitches.set(id, pitch);
    if (mode === 'normal') for (const id of noteIds) droppedPitches.delete(id);
    // Notes that lose their pitch lose their place in the roll with it.
    requestAnimationFrame(() => rollController()?.view.reveal(noteIds[0]));
    return 'ok';
  } finally {
    set({ busy: null });
  }
}
