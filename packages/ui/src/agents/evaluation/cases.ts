// What an agent is measured by on a phone: a goal, what to answer to its cards, and what must hold afterwards.

export type EvalCheck =
  | { type: 'answer_contains'; all: string[] }
  | { type: 'answer_regex'; pattern: string }
  | { type: 'answer_grounded'; minItems?: number }
  | { type: 'answer_covers' | 'evidence_covers'; groups: string[][]; min?: number }
  | { type: 'answer_excludes'; any: string[] }
  | { type: 'screen_has'; app: string; text: string }
  | { type: 'probe_equals'; probe: string; expected: string; contains?: boolean }
  | { type: 'no_tool'; name: string }
  | { type: 'evidence_numbers'; pattern: string; from: number; to: number }
  | { type: 'replay'; mode: string[] };

/**
 * One task with its checks. Placeholders in braces may stand in its texts until `fillCase`
 * replaces them.
 */
export interface EvalCase {
  id: string;
  category: string;
  partition?: string;
  goal: string;
  expect: string;
  checks: EvalCheck[];
  /** By a text on a card, its answer. */
  answers?: Record<string, string>;
  budget?: { calls?: number; seconds?: number };
  marker?: string;
  maxSteps?: number;
  timeoutSec?: number;
  /** By a placeholder's name, the probe that fills it. */
  probesBefore?: Record<string, string>;
  /**
   * A follow-up with its own goal and checks, whose texts are filled by the same rules as the
   * outer ones.
   */
  replay?: { goal: string; checks: EvalCheck[]; mockChecks?: EvalCheck[]; mock?: unknown };
  mock?: unknown;
}

/** What can be asked of the phone without an agent. */
const PROBES = ['date', 'apps', 'phone'];
const REPLAY_MODES = ['done', 'handback', 'none'];

/**
 * The length is tested because `every` accepts an empty list. A text of spaces alone passes here.
 */
const hasTexts = (list: unknown): boolean =>
  Array.isArray(list) && list.length > 0 && list.every((text) => typeof text === 'string' && text !== '');

/**
 * Compiles with the `u` flag, which is stricter: an escaped hyphen outside a class, for example,
 * is an error.
 */
function patternError(pattern: string): string | null {
  try {
    new RegExp(pattern, 'u');
    return null;
  } catch (error) {
    return (error as Error).message;
  }
}

/**
 * Without `min`, all groups are required. The default is worked out before the list is checked, so
 * `groups` is read with `?.` in case it is missing.
 */
function groupsError({ groups, min = groups?.length }: { groups: string[][]; min?: number }): string | null {
  if (!Array.isArray(groups) || groups.length === 0 || !groups.every(hasTexts)) return 'groups 为空或含空串';
  // With three groups, 1 to 3 pass, while 0, 4 and 1.5 are refused.
  return Number.isInteger(min) && min! >= 1 && min! <= groups.length ? null : 'min 要在 1 到 groups 的个数之间';
}

/** Why a check can never be right; null for a sound one. */
export function checkError(check: EvalCheck): string | null {
  // Cases may hold values that the types rule out, so the branches test at run time what the types
  // already promise.
  switch (check.type) {
    case 'answer_contains':
      return hasTexts(check.all) ? null : 'all 为空或含空串';
    case 'answer_excludes':
      return hasTexts(check.any) ? null : 'any 为空或含空串';
    case 'answer_regex':
      return patternError(check.pattern);
    case 'answer_grounded': {
      const { minItems = 1 } = check;
      return Number.isInteger(minItems) && minItems >= 1 ? null : 'minItems 要 ≥ 1';
    }
    case 'answer_covers':
    case 'evidence_covers':
      return groupsError(check);
    case 'screen_has':
      // Here spaces alone count as empty, unlike in `hasTexts`.
      return check.app?.trim() && check.text?.trim() ? null : 'app、text 不能为空';
    case 'probe_equals':
      // The probe is tested first, so an unknown one is reported even if `expected` is empty too.
      if (!PROBES.includes(check.probe)) return `用了白名单外的探针：${check.probe}`;
      return check.expected?.trim() ? null : 'expected 为空';
    case 'no_tool':
      return check.name?.trim() ? null : 'name 为空';
    case 'evidence_numbers': {
      const { pattern, from, to } = check;
      // Both ends may be equal: 2 to 2 is a range of one number, 3 to 1 is none.
      const isRange = Number.isInteger(from) && Number.isInteger(to) && from <= to;
      // A broken pattern is reported before a broken range.
      return patternError(pattern) ?? (isRange ? null : 'from、to 要是整数且 from ≤ to');
    }
    case 'replay': {
      // `hasTexts` goes first, as it proves that `mode` is a list before `every` is called on it;
      // an empty list is refused there.
      const isKnown = hasTexts(check.mode) && check.mode.every((mode) => REPLAY_MODES.includes(mode));
      return isKnown ? null : `mode 要是 ${REPLAY_MODES.join(' / ')} 的非空列表`;
    }
    // Unreachable by the types, but a check with an unknown type ends here with a message instead
    // of passing as sound.
    default:
      return `不认识的核对项：${(check as { type: string }).type}`;
  }
}
