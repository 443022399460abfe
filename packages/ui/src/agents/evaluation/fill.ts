/*
 * Replaces placeholders throughout a case and returns a new one, leaving the given case as it was.
 * Goals, checks, answers and the marker go through one replacer, which escapes values only where
 * they land in a pattern. Mocks are handled apart, as JSON text in which the run's id is inserted
 * in escaped form. A replay gets the same treatment as the case around it.
 */
import type { EvalCase, EvalCheck } from './cases.ts';

type Change = (text: string) => string;

/** `{run}` is the run's id; any other name in braces is a probe's value, or that of `probesBefore`. */
export function fillCase(given: EvalCase, run: string, probes: Record<string, string>): EvalCase {
  const probeValue = (name: string): string | undefined => {
    // `probesBefore` may point a name at another probe; a name it doesn't list is looked up as it
    // stands.
    const value = probes[given.probesBefore?.[name] ?? name]?.trim();
    // The run's id wins over a probe of the same name. A blank probe value becomes undefined, so
    // its placeholder stays visible.
    return name === 'run' ? run : value || undefined;
  };
  // The value is inserted by a function, not a string, so a `$&` inside it is kept literally.
  const filling =
    (shape: Change): Change =>
    (text) =>
      text.replace(/\{(\w+)\}/g, (whole, name: string) => {
        const value = probeValue(name);
        return value === undefined ? whole : shape(value);
      });
  const inText = filling((value) => value);
  // Only the inserted value is escaped; the rest of the pattern keeps its meaning.
  const inPattern = filling((value) => RegExp.escape(value));

  function fillCheck(check: EvalCheck): EvalCheck {
    switch (check.type) {
      case 'answer_contains':
        return { ...check, all: check.all.map(inText) };
      case 'answer_excludes':
        return { ...check, any: check.any.map(inText) };
      case 'answer_covers':
      case 'evidence_covers':
        return { ...check, groups: check.groups.map((group) => group.map(inText)) };
      case 'screen_has':
        return { ...check, app: inText(check.app), text: inText(check.text) };
      case 'probe_equals':
        return { ...check, expected: inText(check.expected) };
      case 'answer_regex':
      case 'evidence_numbers':
        return { ...check, pattern: inPattern(check.pattern) };
      // `answer_grounded`, `no_tool` and `replay` pass through as they are.
      default:
        return check;
    }
  }
  /** Its texts are JSON of any shape, in which only the run is known. */
  const fillMock = (mock: unknown): unknown =>
    mock === undefined
      ? undefined
      : JSON.parse(JSON.stringify(mock).replaceAll('{run}', () => JSON.stringify(run).slice(1, -1)));

  // Optional fields are spread in only when given, so the result gains no undefined keys. The
  // titles that key `answers` are not filled, only the answers.
  const { answers, marker, mock, replay } = given;
  return {
    ...given,
    goal: inText(given.goal),
    checks: given.checks.map(fillCheck),
    ...(marker !== undefined && { marker: inText(marker) }),
    ...(answers && {
      answers: Object.fromEntries(Object.entries(answers).map(([title, answer]) => [title, inText(answer)])),
    }),
    ...(mock !== undefined && { mock: fillMock(mock) }),
    ...(replay && {
      replay: {
        ...replay,
        goal: inText(replay.goal),
        checks: replay.checks.map(fillCheck),
        ...(replay.mockChecks && { mockChecks: replay.mockChecks.map(fillCheck) }),
        ...(replay.mock !== undefined && { mock: fillMock(replay.mock) }),
      },
    }),
  };
}
