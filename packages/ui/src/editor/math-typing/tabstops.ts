import { isolateHistory } from '@codemirror/commands';
import {
  Annotation,
  type ChangeDesc,
  EditorSelection,
  type EditorState,
  StateEffect,
  StateField,
  type TransactionSpec,
} from '@codemirror/state';
import type { EditorView } from '@codemirror/view';
import { type Expansion, endsInCommand, type TextRange } from '@lumivane/core/math';

interface Tabstops {
  /** The places still to fill; the ranges of a group are filled together. */
  groups: TextRange[][];
  /** The text of the last expansion. */
  region: TextRange;
}

const setTabstops = StateEffect.define<Tabstops | null>();

const mapRange = ({ from, to }: TextRange, changes: ChangeDesc): TextRange => ({
  from: changes.mapPos(from, -1),
  to: changes.mapPos(to, 1),
});

export const tabstopField = StateField.define<Tabstops | null>({
  create: () => null,
  update(value, { effects, docChanged, changes, state }) {
    for (const effect of effects) if (effect.is(setTabstops)) return effect.value;
    if (!value) return null;
    const { groups, region } = docChanged
      ? {
          groups: value.groups.map((group) => group.map((range) => mapRange(range, changes))),
          region: mapRange(value.region, changes),
        }
      : value;
    const { head } = state.selection.main;
    return head < region.from || head > region.to ? null : { groups, region };
  },
});

/** Marks what an expansion wrote, so that it is not taken for typing. */
export const isExpansion = Annotation.define<{ endsInCommand: boolean }>();

const select = (ranges: TextRange[]) =>
  EditorSelection.create(ranges.map(({ from, to }) => EditorSelection.range(from, to)));

/** Replaces a range by an expansion and goes to its first place. */
export function insertSnippet(view: EditorView, from: number, to: number, expansion: Expansion): true {
  const { text, stops } = expansion;
  const [first, ...rest] = stops.map((group) =>
    group.map((range) => ({ from: from + range.from, to: from + range.to })),
  );
  const end = from + text.length;
  view.dispatch({
    changes: { from, to, insert: text },
    selection: first ? select(first) : { anchor: end },
    effects: setTabstops.of(rest.length > 0 ? { groups: rest, region: { from, to: end } } : null),
    annotations: [isExpansion.of({ endsInCommand: endsInCommand(expansion) }), isolateHistory.of('full')],
    userEvent: 'input.type',
    scrollIntoView: true,
  });
  return true;
}

/** Goes to the next places of the last expansion, or nothing when none are left. */
export function nextTabstop(state: EditorState): TransactionSpec | null {
  const stops = state.field(tabstopField, false);
  const [next, ...groups] = stops?.groups ?? [];
  if (!stops || !next) return null;
  return {
    selection: select(next),
    effects: setTabstops.of(groups.length > 0 ? { ...stops, groups } : null),
    scrollIntoView: true,
  };
}
