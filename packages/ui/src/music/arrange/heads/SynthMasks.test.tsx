/*
 * Checks that the masks follow the pending singer changes by phase and lie exactly over their
 * rows. The test fills the two shared stores by hand, draws the component into a real DOM element,
 * and then empties the pending list to see the masks go.
 */
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it, vi } from 'vitest';
import { useVoicebankList } from '../../singers/index.ts';
import { useRowLayout } from '../../state/index.ts';
import { SynthMasks } from './SynthMasks.tsx';

it('veils the row of each track that is being sung anew, and no other', () => {
  // React expects this flag where act is used, and warns without it.
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  const bank = {
    key: 'own',
    name: '',
    range: '',
    mine: false,
    langs: [],
    group: '',
    speakers: [],
    type: 'utau' as const,
    asset: null,
    also: [],
  };
  // One more top than there are rows: the last is the lower end. "voice" is row 1, hence the 60px
  // expected below.
  useRowLayout.setState({ order: ['bass', 'voice', 'choir'], n: 3, rowH: 60, tops: [0, 60, 120, 180] });
  const pending = { voice: { tok: 1, phase: 'synth', bank }, choir: { tok: 2, phase: 'commit', bank } } as const;
  useVoicebankList.setState({ pending });
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  act(() => root.render(<SynthMasks />));
  const masks = [...document.querySelectorAll<HTMLElement>('.mu-synth-mask')];
  expect(masks.map(({ dataset, style }) => [dataset.track, style.top, style.height])).toEqual([
    ['voice', '60px', '60px'],
  ]);
  act(() => useVoicebankList.setState({ pending: {} }));
  // The container has to go as well, not just the masks inside it.
  expect(document.querySelector('.mu-synth-masks')).toBeNull();
  act(() => root.unmount());
});
