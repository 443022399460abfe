/*
 * Builds the engine request for placing transitions, either at one bar or into sections, and reads
 * the untyped reply back into a fixed shape. Optional fields that the form leaves blank stay out
 * of the request. In section mode an extra style forces a written style for each target type;
 * without it, the general style is sent once and just the types with a style of their own are
 * listed.
 */
import { textOf } from '@lumivane/core/formats';
import { DEFAULT_TRANSITIONS, type SectionType } from '@lumivane/core/music';

export interface TransitionForm {
  mode: 'bar' | 'sections';
  atBar: number;
  style: string;
  secStyle: string;
  byType: Partial<Record<string, string>>;
  /** Layered on every transition. */
  extra: string;
  onlyInto: readonly string[];
  lengthBars: number;
  gainDb: number;
  fxTrackId: string;
  reverse: boolean;
  vocalTrackId: string;
}

export const SECTION_TYPES = Object.keys(DEFAULT_TRANSITIONS) as SectionType[];

const partsOf = (style: string): string[] => style.split('+').filter(Boolean);

export function transitionRequest(form: TransitionForm): Record<string, unknown> {
  const { mode, atBar, style, secStyle, byType, extra, lengthBars, gainDb, fxTrackId, reverse, vocalTrackId } = form;
  const common = {
    lengthBars,
    gainDb,
    ...(fxTrackId && { fxTrackId }),
    ...(reverse && vocalTrackId && { reverseVocalReverb: true, vocalTrackId }),
  };
  if (mode === 'bar') {
    // Repeated parts are kept here, unlike in section mode.
    const combined = [style, extra].filter(Boolean).join('+');
    return { atBar, ...(combined && { style: combined }), ...common };
  }
  // Filtering the known types drops unknown names and puts the rest in a fixed order.
  const onlyInto = SECTION_TYPES.filter((type) => form.onlyInto.includes(type));
  const targets = onlyInto.length > 0 ? onlyInto : SECTION_TYPES;
  const styleByType: Record<string, string> = {};
  for (const type of targets) {
    const own = byType[type];
    if (extra) {
      // A type's own style wins over the general one, and the default comes last.
      const base = own || secStyle || DEFAULT_TRANSITIONS[type];
      // The set keeps the first of each part: a+b with an extra of b+c gives a+b+c.
      styleByType[type] = [...new Set([...partsOf(base), ...partsOf(extra)])].join('+');
    } else if (own) styleByType[type] = own;
  }
  return {
    atSections: {
      ...(onlyInto.length > 0 && { onlyInto }),
      ...(Object.keys(styleByType).length > 0 && { styleByType }),
    },
    ...(!extra && secStyle && { style: secStyle }),
    ...common,
  };
}

export interface TransitionResult {
  placed: { atBar: number; type: string; style: string }[];
  skipped: { atBar: number; type: string; reason: string; error?: string }[];
  error: string | null;
}

type Fields = Record<string, unknown>;
/**
 * Anything that isn't an array counts as empty, and entries that aren't objects are dropped.
 */
const listOf = (value: unknown): Fields[] =>
  Array.isArray(value) ? value.filter((one): one is Fields => typeof one === 'object' && one !== null) : [];

export function readTransitionResult(reply: unknown): TransitionResult {
  const { ok, error, placed, skipped } = (reply ?? {}) as Fields;
  // A missing bar number reads as 0, which can't be mistaken for a real bar, since bars count from
  // 1.
  const place = ({ atBar, type }: Fields) => ({ atBar: typeof atBar === 'number' ? atBar : 0, type: textOf(type) });
  return {
    placed: listOf(placed).map((one) => ({ ...place(one), style: textOf(one.style) })),
    skipped: listOf(skipped).map((one) => ({
      ...place(one),
      reason: textOf(one.reason),
      ...(typeof one.error === 'string' && { error: one.error }),
    })),
    error: ok === false ? textOf(error) : null,
  };
}
