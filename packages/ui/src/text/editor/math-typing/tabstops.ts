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
import type { Expansion, TextRange } from '@lumivane/core/math';

interface Tabstops {
  /** The places still to fill; the ranges of a group are filled together. */
  groups: TextRange[][];
  /** The text of the last expansion. */
  region: TextRange;
}

const setTabstops = StateEffect.define<Tabstops | null>();

/** Text typed beside a place is not part of it, or going there would select it for replacement. */
const mapPlace = ({ from, to }: TextRange, changes: ChangeDesc): TextRange => {
  const start = changes.mapPos(from, 1);
  return { from: start, to: Math.max(start, changes.mapPos(to, -1)) };
};

const mapTabstops = ({ groups, region }: Tabstops, changes: ChangeDesc): Tabstops => ({
  groups: groups.map((group) => group.map((range) => mapPlace(range, changes))),
  region: { from: changes.mapPos(region.from, -1), to: changes.mapPos(region.to, 1) },
});

export const tabstopField = StateField.define<Tabstops | null>({
  create: () => null,
  update(value, { effects, docChanged, changes, state }) {
    for (const effect of effects) if (effect.is(setTabstops)) return effect.value;
    if (!value) return null;
    const stops = docChanged ? mapTabstops(value, changes) : value;
    const { from, to } = stops.region;
    const { head } = state.selection.main;
    return from === to || head < from || head > to ? null : stops;
  },
});

/** Marks what an expansion wrote, so that it is not taken for typing. */
export const isExpansion = Annotation.define<true>();

const select = (ranges: TextRange[]) =>
  EditorSelection.create(ranges.map(({ from, to }) => EditorSelection.range(from, to)));

/**
 * Replaces a range by an expansion and goes to its first place. The places of the expansion around it wait until those
 * of this one are filled.
 */
export function insertSnippet(view: EditorView, from: number, to: number, { text, stops }: Expansion): true {
  const { state } = view;
  const [first, ...rest] = stops.map((group) =>
    group.map((range) => ({ from: from + range.from, to: from + range.to })),
  );
  const end = from + text.length;
  const changes = state.changes({ from, to, insert: text });
  const before = state.field(tabstopField, false);
  const outer = before && mapTabstops(before, changes);
  const groups = [...rest, ...(outer?.groups ?? [])];
  const region = { from: Math.min(from, outer?.region.from ?? from), to: Math.max(end, outer?.region.to ?? end) };
  view.dispatch({
    changes,
    selection: first ? select(first) : { anchor: end },
    effects: setTabstops.of(groups.length > 0 ? { groups, region } : null),
    // Undo gives back what was typed; a blank or bracket that only helps along is undone with it.
    annotations: [isExpansion.of(true), ...(first || text.includes('\\') ? [isolateHistory.of('full')] : [])],
    userEvent: 'input.type',
    scrollIntoView: true,
  });
  return true;
}

/** Goes to the next places that are still to fill; nothing when none are left. */
export function nextTabstop(state: EditorState): TransactionSpec | null {
  const stops = state.field(tabstopField, false);
  if (!stops) return null;
  // Whoever has gone on by hand may stand at the next place already.
  const next = stops.groups.findIndex((group) => !select(group).eq(state.selection));
  if (next < 0) return null;
  const groups = stops.groups.slice(next + 1);
  return {
    selection: select(stops.groups[next]!),
    effects: setTabstops.of(groups.length > 0 ? { ...stops, groups } : null),
    scrollIntoView: true,
  };
}
