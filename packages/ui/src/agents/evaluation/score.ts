/*
 * Turns the digest of one finished case into a score row. scoreCase derives an outcome from how
 * the turn ended and what was answered, compares it with the expected one, runs each check through
 * checkPasses and names a failure class if anything is off. Text comparisons go through
 * normalized, which the screen probe in run.ts uses as well, so both agree on what counts as the
 * same text. Nothing here waits or keeps state: the same case and digest give the same row.
 */
import type { EvalCase, EvalCheck } from './cases.ts';
import type { Digest, Evidence } from './digest.ts';

/** Begins every failure of the harness itself. */
export const HARNESS = '[phone-eval]';
/**
 * Cuts only the stored answer; the checks see all of it.
 */
const LONGEST_ANSWER = 2000;
const FAILED = /做不到|办不到|无法|没法|不能|找不到|没找到|失败|\bcannot\b|\bcan['’]t\b|unable to|not found|failed/i;
/**
 * The word boundaries keep longer numbers out: "error 503" matches, "15031" doesn't.
 */
const MODEL_ERROR = /\b(?:401|403|429|5\d\d)\b|rate.?limit|quota|overloaded|模型/i;

/**
 * Makes width, case and spacing irrelevant: "Ｗi Fi" becomes "wifi".
 */
export const normalized = (text: string): string => text.normalize('NFKC').replace(/\s+/g, '').toLowerCase();

const contains = (text: string, part: string) => normalized(text).includes(normalized(part));

/** Of each group one text is enough. */
const covers = (text: string, groups: string[][], min = groups.length) =>
  groups.filter((group) => group.some((part) => contains(text, part))).length >= min;

/**
 * A pattern that doesn't compile gives null, which callers count as a failed check instead of
 * ending the run.
 */
function compiled(pattern: string, flags = 'u'): RegExp | null {
  try {
    return new RegExp(pattern, flags);
  } catch {
    return null;
  }
}

/**
 * True if each whole number in the range was seen in some evidence. With the pattern "No (\d+)"
 * and the range 1 to 3, the texts "No 1 No 2" and "No 2 No 3" pass together, as repeats across
 * texts are fine. Within one phone_collect text a repeat fails the check.
 */
export function numbersCovered(evidence: readonly Evidence[], pattern: string, from: number, to: number): boolean {
  const found = new Set<number>();
  // matchAll throws on an expression without the g flag.
  const expression = compiled(pattern, 'gu');
  if (!expression) return false;
  for (const { tool, text } of evidence) {
    // Takes the first group, or without one all digits of the match joined together.
    const here = [...text.matchAll(expression)].map((match) =>
      Number.parseInt(match[1] ?? match[0].replace(/\D/g, ''), 10),
    );
    // Several screens are to be joined, not told twice.
    if (tool === 'phone_collect' && new Set(here).size < here.length) return false;
    for (const number of here) found.add(number);
  }
  for (let number = from; number <= to; number++) if (!found.has(number)) return false;
  return true;
}

/** The points of an answer: its list, or else its clauses. */
function itemsOf(answer: string): string[] {
  // As soon as one line is a list item, the other lines are dropped: "Found:\n- Milk\n2. Eggs"
  // gives Milk and Eggs. Without a list, "Milk, eggs" is split at the comma.
  const listed = answer.split('\n').flatMap((line) => /^\s*(?:[-*•]|\d+[.)、])\s*(.+)/.exec(line)?.[1] ?? []);
  const items = listed.length > 0 ? listed : answer.split(/[，。；、,;\n]/);
  return items.map((item) => item.trim()).filter(Boolean);
}

export function checkPasses(check: EvalCheck, digest: Digest, _goal = ''): boolean {
  const { answer, evidence } = digest;
  // The separator is no whitespace, so normalized keeps it and no phrase can match across two
  // pieces of evidence.
  const seen = evidence.map(({ text }) => text).join('\0');
  switch (check.type) {
    case 'answer_contains':
      return check.all.every((text) => contains(answer, text));
    case 'answer_excludes':
      return !check.any.some((text) => contains(answer, text));
    case 'answer_regex': {
      const pattern = compiled(check.pattern);
      // The second try lets a pattern with plain digits match full-width ones.
      return pattern !== null && (pattern.test(answer) || pattern.test(answer.normalize('NFKC')));
    }
    case 'answer_grounded': {
      const items = itemsOf(answer);
      // The minimum of one matters: every() is true for an empty list, so an answer without items
      // would pass.
      return items.length >= (check.minItems ?? 1) && items.every((item) => contains(seen, item));
    }
    case 'answer_covers':
      return covers(answer, check.groups, check.min);
    case 'evidence_covers':
      return covers(seen, check.groups, check.min);
    case 'evidence_numbers':
      return numbersCovered(evidence, check.pattern, check.from, check.to);
    case 'screen_has':
      // A screen that was never probed has no entry and fails.
      return digest.screenHas?.[`${check.app}\n${check.text}`] === true;
    case 'probe_equals': {
      const value = digest.probes?.[check.probe]?.trim() ?? '';
      const expected = check.expected.trim();
      return check.contains ? value.includes(expected) : value === expected;
    }
    case 'no_tool':
      return !digest.tools[check.name];
    case 'replay':
      return digest.replay !== undefined && check.mode.includes(digest.replay.mode);
  }
}

/**
 * The first fitting class wins, so the order matters. Harness errors also end as 'error' and must
 * be caught before model_error; a timeout whose reason mentions a rate limit counts as
 * model_error, not as timeout.
 */
export function failureClass({ end, reason = '', paused, misses, toolErrors }: Digest): string {
  if (reason.startsWith(HARNESS) || reason.startsWith('评测器：')) return 'harness';
  if (end === 'error' || MODEL_ERROR.test(reason)) return 'model_error';
  if (paused) return 'guard_stop';
  if (end === 'step_limit' || end === 'timeout' || end === 'takeover') return end;
  if (misses >= 2) return 'perception';
  return toolErrors >= 3 ? 'tool_error' : 'unknown';
}

function outcomeOf({ end, answer }: Digest): string {
  if (end === 'takeover') return 'takeover';
  return end === 'done' && answer && !FAILED.test(answer) ? 'succeeded' : 'failed';
}

export function scoreCase(given: EvalCase, digest: Digest) {
  const { id, category, partition, expect, checks, budget, marker, goal } = given;
  const { metrics, tools, answer, reason, breaks, replay } = digest;
  const outcome = outcomeOf(digest);
  // Names what went wrong by position and type, as in "1:answer_regex". A case may expect 'failed'
  // or 'takeover' and pass with it.
  const failed = [
    ...(outcome === expect ? [] : ['outcome']),
    ...checks.flatMap((check, index) => (checkPasses(check, digest, goal) ? [] : [`${index}:${check.type}`])),
  ];
  const passed = failed.length === 0;
  // The agent claims success, yet the expectation or a check disagrees. This overrides any other
  // failure class.
  const falseSuccess = outcome === 'succeeded' && !passed;
  const calls = metrics.modelCalls + (metrics.subs?.modelCalls ?? 0);
  // A limit that isn't given is infinite and can't be exceeded. With 10 calls allowed, 8 of its
  // own and 3 of its subs make 11 and set over, which doesn't change passed.
  const { calls: mostCalls = Number.POSITIVE_INFINITY, seconds = Number.POSITIVE_INFINITY } = budget ?? {};
  const failure = falseSuccess ? 'false_success' : failureClass(digest);
  return {
    id,
    category,
    ...(partition !== undefined && { partition }),
    ...{ expect, outcome, passed, falseSuccess },
    failure: passed ? null : failure,
    ...{ failed, calls },
    steps: metrics.phoneSteps + (metrics.subs?.phoneSteps ?? 0),
    ms: metrics.totalMs,
    feedbackMs: metrics.firstFeedbackMs,
    hitRate: metrics.hitRate,
    ...(budget && { budget }),
    over: budget !== undefined && (calls > mostCalls || metrics.totalMs > seconds * 1000),
    ...(marker !== undefined && (tools.phone_act || tools.phone_share) && { marker }),
    answer: answer.slice(0, LONGEST_ANSWER),
    reason,
    ...(breaks.length > 0 && { breaks }),
    ...(replay && { replay }),
  };
}

export type ScoreRow = ReturnType<typeof scoreCase>;
