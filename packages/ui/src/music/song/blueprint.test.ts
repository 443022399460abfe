/*
 * The tests feed `blueprintChanges` an edited copy of one small loaded form and check what would
 * be sent. They cover the limits of values, and how chords move with a section or are laid out
 * anew.
 */
import { expect, it } from 'vitest';
import { type BlueprintForm, type BlueprintSection, blueprintChanges } from './blueprint.ts';

/**
 * Fills one 4/4 bar: four beats of 960 ticks.
 */
const chord = { bar: 1, onsetTickInBar: 0, durationTicks: 3840, roman: 'I', symbol: 'C' };
const verse: BlueprintSection = {
  id: 'a',
  type: 'verse',
  startBar: 1,
  endBar: 2,
  root: 'C',
  scale: 'major',
  energy: 0.5,
  chords: 'C',
  prog: [chord],
};
const loaded: BlueprintForm = {
  title: 'Rain',
  language: 'zh',
  totalBars: 8,
  bpm: 120,
  num: 4,
  den: 4,
  sections: [verse],
  tracks: [],
};
const changes = (change: Partial<BlueprintForm>) => blueprintChanges({ ...loaded, ...change }, loaded);

it('sends what was changed, and nothing for a value that can’t be', () => {
  expect(changes({})).toBeNull();
  // A track whose name is blank is dropped, which leaves nothing to send.
  expect(changes({ tracks: [{ name: ' ', role: '', kind: 'audio' }] })).toBeNull();
  expect([19, 20, 400, 401].map((bpm) => changes({ bpm }))).toEqual([null, { bpm: 20 }, { bpm: 400 }, null]);
  // One refused value voids the whole set, including the valid new title.
  expect(changes({ totalBars: 0, title: 'Snow' })).toBeNull();
  expect(changes({ sections: [{ ...verse, endBar: 0 }] })).toBeNull();
  expect(changes({ sections: [{ ...verse, chords: 'C huh' }] })).toBeNull();
  expect(changes({ num: 3 })).toEqual({ meter: [{ bar: 1, numerator: 3, denominator: 4 }] });
});

it('takes chords along with their section, and spreads new ones over its bars', () => {
  const moved = changes({ sections: [{ ...verse, startBar: 5, endBar: 6 }] });
  // The section moves by four bars, so its chord goes from bar 1 to bar 5.
  expect(moved).toMatchObject({ sections: [{ id: 'a', startBar: 5, chordProgression: [{ ...chord, bar: 5 }] }] });
  const { id: _, prog: __, ...fresh } = { ...verse, startBar: 3, endBar: 4, chords: 'Am F C' };
  const added = changes({ sections: [verse, fresh] })!.sections as { chordProgression: (typeof chord)[] }[];
  // The untouched verse is not sent again.
  expect(added).toHaveLength(1);
  expect(added[0]).not.toHaveProperty('id');
  // Three chords over two bars make two per bar, each 1920 ticks long, so the third opens bar 4.
  expect(added[0]!.chordProgression.map(({ bar, onsetTickInBar, roman }) => [bar, onsetTickInBar, roman])).toEqual([
    [3, 0, 'vi'],
    [3, 1920, 'IV'],
    [4, 0, 'I'],
  ]);
});
