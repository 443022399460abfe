import {
  type AdBatchData,
  type AdEnvelope,
  type DesktopElement,
  type DesktopStep,
  isTextInput,
  parseCombo,
} from '@lumivane/ai/desktop';

const PRESSES = ['click', 'double_click', 'select', 'toggle', 'check', 'uncheck'];

/** It may set something off that changes what the window's buttons do. */
function isPress({ action, keys, text = '' }: DesktopStep, element?: DesktopElement): boolean {
  if (action === 'press') return ['return', 'space'].includes(parseCombo(keys)?.key ?? '');
  if (action === 'type') return /[\r\n]/.test(text);
  return PRESSES.includes(action) && !(action === 'click' && isTextInput(element));
}

/** Cuts a list of steps before each press that follows another one: the window has to be read again there. */
export function runsOf(
  steps: readonly DesktopStep[],
  elementOf: (ref: string) => DesktopElement | undefined,
): DesktopStep[][] {
  const runs: DesktopStep[][] = [[]];
  let pressed = false;
  for (const step of steps) {
    const presses = isPress(step, elementOf(step.ref ?? ''));
    if (presses && pressed) runs.push([]);
    runs.at(-1)!.push(step);
    pressed ||= presses;
  }
  return runs;
}

export const isWhole = ({ ok, data }: AdEnvelope<AdBatchData>, run: readonly DesktopStep[]): boolean =>
  ok &&
  run.every((_, at) => data?.results?.some((one) => one.index === at && one.ok && one.execution !== 'not_started'));

/** The answer to all runs so far. Of one that got none, each step may have been done, unless the error says otherwise. */
export function joinAnswers(
  before: AdEnvelope<AdBatchData> | undefined,
  { ok, data, error, ...answer }: AdEnvelope<AdBatchData>,
  start: number,
  run: readonly DesktopStep[],
): AdEnvelope<AdBatchData> {
  if (!before) return { ...answer, ok, ...(data && { data }), ...(error && { error }) };
  const unknown = {
    ...{ code: 'INTERNAL', message: '' },
    ...{ disposition: { delivery: 'delivery_uncertain', retry: 'unknown' } as const },
    ...error,
  };
  const found = ok && data ? (data.results ?? []) : run.map((_, index) => ({ index, ok: false, error: unknown }));
  const results = [...(before.data?.results ?? []), ...found.map((one) => ({ ...one, index: one.index + start }))];
  return { ...answer, ok: true, data: { ...data, results } };
}
