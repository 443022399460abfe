/*
 * Checks that a picture pasted into a band still ends up in its text when storing it takes longer
 * than the editor stays open. The document lives in a local variable that the replaced `annotate`
 * rewrites, so the result can be read without a real store of annotations.
 */
import type { Annotations, Band } from '@lumivane/core/ink';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it, vi } from 'vitest';
import { createReader, ReaderContext } from '../state/reader.ts';
import { BandText } from './BandText.tsx';

/**
 * Settled by hand further down, so that the editor is sure to close before the picture is stored.
 */
const storing = Promise.withResolvers<{ src: string; width: number; aspect: number }>();
// Vitest lifts this call above the imports; `storing` is read only once a picture is pasted, when
// it has its value.
vi.mock('../../boards/index.ts', () => ({ storePicture: () => storing.promise }));

it('keeps a pasted picture that is stored only when the writing has ended', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  const band: Band = { id: 'b', page: 1, at: 0.5, h: 0.1, kind: 'text', text: 'Words' };
  let annotations: Annotations = { ink: [], folds: [], bands: [band] };
  const reader = createReader('s', 'sources/a.pdf', undefined, 1);
  reader.annotate = (change) => {
    annotations = change(annotations);
  };
  reader.store.setState({ editedBand: band.id });
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  act(() =>
    root.render(
      <ReaderContext value={reader}>
        <BandText band={band} fontSize={15} heightFor={() => band.h} />
      </ReaderContext>,
    ),
  );
  const picture = new File([], 'a.png', { type: 'image/png' });
  const items = [{ kind: 'file', type: picture.type, getAsFile: () => picture }];
  // Some browsers copy the picture's address beside it.
  const getData = (type: string) => (type === 'text/plain' ? 'https://garden.test/a.png' : '<img src="a.png">');
  const paste = Object.assign(new Event('paste', { bubbles: true }), { clipboardData: { items, getData } });
  act(() => void document.querySelector('textarea')!.dispatchEvent(paste));
  // This unmounts the textarea, so the paste finds no field afterwards and must append to the band
  // itself.
  act(() => reader.store.setState({ editedBand: null }));
  storing.resolve({ src: 'assets/a.png', width: 100, aspect: 1 });
  await vi.waitFor(() => expect(annotations.bands[0]?.text).toBe('Words\n\n![](assets/a.png)'));
  act(() => root.unmount());
});
