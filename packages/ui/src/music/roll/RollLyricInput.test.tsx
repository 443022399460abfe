import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it } from 'vitest';
import { usePianoRoll } from '../state/index.ts';
import { noteColumns } from './columns.ts';
import type { PianoRollController } from './controller.ts';
import { LyricEntry } from './lyrics.ts';
import { RollLyricInput } from './RollLyricInput.tsx';

// React expects this flag wherever act is used outside a test library.
(globalThis as { IS_REACT_ACT_ENVIRONMENT?: boolean }).IS_REACT_ACT_ENVIRONMENT = true;

function Field({ controller }: { controller: PianoRollController }) {
  const lyric = usePianoRoll((roll) => roll.lyric);
  return lyric && <RollLyricInput controller={controller} id={lyric.id} />;
}

it('keeps every letter that is typed while the engine still splits the words before', async () => {
  // Six notes, more than there are words, so every word finds a place.
  const cols = noteColumns(6, 'vox');
  for (let i = 0; i < 6; i++) {
    cols.id[i] = `n${i}`;
    cols.index.set(`n${i}`, i);
  }
  const written = new Map<string, string | undefined>();
  // Holds the resolver of each split still waiting.
  const answers: (() => void)[] = [];
  const lyrics = new LyricEntry({
    cols: () => cols,
    canStart: () => true,
    firstSelected: () => 'n0',
    prepare: () => {},
    reveal: () => {},
    split: async (text) => {
      await new Promise<void>((resolve) => answers.push(resolve));
      return text.split(' ').map((word) => ({ text: word, lang: 'es' }));
    },
    commit: async (intent) => {
      if (intent.kind === 'lyrics') for (const { id, lyric } of intent.edits) written.set(id, lyric?.text);
    },
    unplaced: () => {},
    changed: () => {},
  });
  // Without a rectangle the field skips its placing, which needs no layout here.
  const controller = { lyrics, view: { noteRect: () => undefined } } as unknown as PianoRollController;
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  await act(async () => root.render(<Field controller={controller} />));
  await act(async () => void lyrics.startLyric());

  const settle = () =>
    act(async () => {
      // The list is emptied before answering, so splits asked for in response wait for the next
      // round.
      for (const answer of answers.splice(0)) answer();
    });
  async function type(keys: readonly string[]): Promise<void> {
    const box = document.querySelector('input')!;
    for (const key of keys)
      await act(async () => {
        const event = new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true });
        // As in a browser, a prevented keydown inserts nothing, and named keys such as Enter are
        // not text.
        if (!box.dispatchEvent(event) || key.length > 1) return;
        box.setRangeText(key, box.selectionStart!, box.selectionEnd!, 'end');
        box.dispatchEvent(new InputEvent('input', { bubbles: true }));
      });
  }
  // The space after la commits it, and the following letters replace the selected text. The second
  // space comes while the field is busy with typed letters, so it stays a space in 'luna se'.
  await type([...'la luna se']);
  await settle();
  await type([...' fue ']);
  await type(['Enter']);
  // An answer can lead to a further split, so this repeats until none is waiting.
  while (answers.length > 0) await settle();
  // A Map keeps the order of first writing, so this checks the sequence of notes as well as their
  // words.
  expect([...written]).toEqual([
    ['n0', 'la'],
    ['n1', 'luna'],
    ['n2', 'se'],
    ['n3', 'fue'],
  ]);
  await act(async () => root.unmount());
});
