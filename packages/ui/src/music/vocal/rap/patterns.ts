/*
 * Turns loosely typed answers about rap into the shapes that the panels use, and settings into the
 * arguments of a request. The read functions take unknown values, check them field by field and
 * fill in or drop what does not fit, so callers need no checks of their own. flowApplyArgs goes
 * the other way and leaves out whatever is unset. Nothing here keeps state or sends anything.
 */
import { type JsonRecord, listOf } from '@lumivane/core/formats';
import type { FlowPattern } from '@lumivane/core/music';
import { fieldsOf } from '../../session/index.ts';
import { clamp } from '../../state/index.ts';

/**
 * NaN and the infinities fall back too, since typeof calls them numbers.
 */
const numberOf = (value: unknown, fallback = 0): number =>
  typeof value === 'number' && Number.isFinite(value) ? value : fallback;
const textOf = (value: unknown): string | null => (typeof value === 'string' ? value : null);

export function readFlowPatterns(answer: unknown): FlowPattern[] {
  return listOf(fieldsOf(answer)?.patterns).flatMap((given) => {
    const fields = fieldsOf(given);
    const id = textOf(fields?.id);
    // An entry without a string id is dropped. The id is also what a missing name falls back to,
    // in either language.
    if (!fields || id === null) return [];
    const name = fieldsOf(fields.name);
    const slots = listOf(fields.slots).map((bar) =>
      listOf(bar).map((hit) => {
        const { slot, stress, roll } = fieldsOf(hit) ?? {};
        return { slot: numberOf(slot), stress: numberOf(stress), roll: roll === true };
      }),
    );
    // A cycleBars of 0 falls back like a missing one, first to the number of bars in slots, then
    // to 1. slotsPerBar becomes 16 only when it is no finite number.
    return {
      id,
      name: { zh: textOf(name?.zh) ?? id, en: textOf(name?.en) ?? id },
      grid: fields.grid === 'triplet' ? 'triplet' : '16th',
      cycleBars: numberOf(fields.cycleBars) || slots.length || 1,
      slotsPerBar: numberOf(fields.slotsPerBar, 16),
      syllablesPerCycle: numberOf(fields.syllablesPerCycle),
      slots,
      breath: listOf(fields.breath).map((bar) => listOf(bar).filter((slot) => typeof slot === 'number')),
    };
  });
}

/** How syllables leave the grid. Null leaves it to the pattern. */
export interface MicroTiming {
  groove?: string;
  /** Share by which every second slot comes late. */
  swing: number | null;
  /** Ticks behind the beat, or ahead of it. */
  pocket: number | null;
  /** Ticks by which each syllable may miss its place. */
  jitter: number | null;
  seed: number | null;
}

/**
 * Lowest and highest value of each setting, shared by the fields in PatternPanel and the clamping
 * in flowApplyArgs.
 */
export const MICRO_RANGES = { swing: [0, 1], pocket: [-60, 60], jitter: [0, 60] } as const;
const inRange = (name: keyof typeof MICRO_RANGES, value: number) =>
  clamp(value, MICRO_RANGES[name][0], MICRO_RANGES[name][1]);

export interface FlowSettings {
  patternId: string;
  trackId: string;
  startBar: number;
  endBar: number;
  replace: boolean;
  dryRun: boolean;
  micro: MicroTiming;
}

export function flowApplyArgs({
  patternId,
  trackId,
  startBar,
  endBar,
  replace,
  dryRun,
  micro,
}: FlowSettings): JsonRecord {
  // Null and false leave a key out, whereas 0 is sent: swing null means the pattern's own, swing 0
  // is a value of its own. pocket is clamped and then rounded to whole ticks, so 75 gives 60 and
  // 12.4 gives 12. A seed goes along only as an integer from 0 up.
  const { groove, swing, pocket, jitter, seed } = micro;
  return {
    action: 'apply',
    patternId,
    trackId,
    startBar,
    endBar,
    ...(replace && { replace }),
    ...(dryRun && { dryRun }),
    ...(groove && { groove }),
    ...(swing !== null && { swing: inRange('swing', swing) }),
    ...(pocket !== null && { pocket: Math.round(inRange('pocket', pocket)) }),
    ...(jitter !== null && { jitter: inRange('jitter', jitter) }),
    ...(seed !== null && Number.isInteger(seed) && seed >= 0 && { seed }),
  };
}

export interface FlowPlan {
  notes: number;
  /** Where each syllable would go. */
  planned: { bar: number; slot: number; text: string | null; stress: number | null; sub: number | null }[];
}

/** What a dry run says that it would write. */
export function readFlowPlan(result: unknown): FlowPlan {
  const { notes, planned } = fieldsOf(result) ?? {};
  const entries = listOf(planned).flatMap((given) => {
    const entry = fieldsOf(given);
    if (!entry) return [];
    const { bar, slot, text, stress, sub } = entry;
    // Null keeps a missing stress or sub apart from a given 0, whereas bar and slot fall back to
    // 0.
    const optional = (value: unknown) => (typeof value === 'number' ? value : null);
    return {
      bar: numberOf(bar),
      slot: numberOf(slot),
      text: textOf(text),
      stress: optional(stress),
      sub: optional(sub),
    };
  });
  // Without a count in the answer, the entries that could be read are counted instead.
  return { notes: numberOf(notes, entries.length), planned: entries };
}

type Numbers<Name extends string> = Record<Name, number> | null;

/**
 * Gives null for a value without fields, which lets RapAnalysis hide the row. Otherwise each name
 * is present, with 0 for a number that is missing.
 */
function numbersOf<Name extends string>(value: unknown, ...names: Name[]): Numbers<Name> {
  const fields = fieldsOf(value);
  return fields && (Object.fromEntries(names.map((name) => [name, numberOf(fields[name])])) as Record<Name, number>);
}

export interface RapAnalysisResult {
  rapNotes: number;
  drumHits: number;
  grid: 'triplet' | '16th' | null;
  density: Numbers<'syllables' | 'maxPerSecond' | 'perBeat'>;
  breaths: Numbers<'phrases' | 'longestPhraseSeconds'>;
  stress: Numbers<'weak' | 'secondary' | 'strong' | 'strongOnBeat'>;
  issueCounts: Record<string, number>;
  issues: { code: string; severity: string | null; message: string | null }[];
}

/**
 * Null only when the answer has no fields at all. A missing rapNotes becomes 0, which RapAnalysis
 * shows as a range without rap.
 */
export function readRapAnalysis(answer: unknown): RapAnalysisResult | null {
  const fields = fieldsOf(answer);
  if (!fields) return null;
  const { grid } = fields;
  // A count that is no number becomes 0 but keeps its code, so its line still appears.
  const counts = Object.entries(fieldsOf(fields.issueCounts) ?? {}).map(([code, count]) => [code, numberOf(count)]);
  return {
    rapNotes: numberOf(fields.rapNotes),
    drumHits: numberOf(fields.drumHits),
    grid: grid === 'triplet' || grid === '16th' ? grid : null,
    density: numbersOf(fields.density, 'syllables', 'maxPerSecond', 'perBeat'),
    breaths: numbersOf(fields.breaths, 'phrases', 'longestPhraseSeconds'),
    stress: numbersOf(fields.stress, 'weak', 'secondary', 'strong', 'strongOnBeat'),
    issueCounts: Object.fromEntries(counts),
    issues: listOf(fields.issues).flatMap((given) => {
      const issue = fieldsOf(given);
      return issue
        ? { code: textOf(issue.code) ?? '', severity: textOf(issue.severity), message: textOf(issue.message) }
        : [];
    }),
  };
}
