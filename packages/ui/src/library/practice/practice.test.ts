/*
 * Tests practice from the stores down to the files, with vaults on an in-memory file system. Most
 * cases write a set's files, load a vault, put it into the app store and call `loadPractice`,
 * since the practice store takes its vault from there. They cover the delayed writing of events,
 * their recovery on a later page, the text taken from formulas, and matches that are graded late
 * or resumed.
 */
import { MemoryFS, Vault } from '@lumivane/core/library';
import { afterEach, expect, it, vi } from 'vitest';
import { useAppStore } from '../../frame/app/index.ts';
import { ALL_SETS } from './feed-set.ts';
import { htmlToPracticeText } from './making/passages.ts';
import { attachPicture, editAnswer, resumeMatch, startMatch, submitAnswer, useMatches } from './match/match-store.ts';
import { loadPractice, logPracticeEvent, practiceOf, usePracticeStore } from './practice-store.ts';

afterEach(() => vi.useRealTimers());

it('over all sets, writes a burst of events once, to the set of their item', async () => {
  const fs = new MemoryFS();
  for (const set of ['A', 'B']) await fs.writeText(`${set}/.set.json`, `{"name":"${set}"}`);
  await fs.writeText('B/practice/items/1.json', '[{"id":"b","kind":"fragment","prompt":"…"}]');
  const vault = new Vault(fs);
  await vault.load();
  useAppStore.setState({ vault });
  await loadPractice(ALL_SETS);

  // Only now, so that loading ran on real timers.
  vi.useFakeTimers();
  const write = vi.spyOn(fs, 'writeText');
  // Belongs to no shown set, so it must appear neither in the state nor in a write.
  logPracticeEvent({ t: 0, e: 'seen', item: 'in no pool' });
  // Steps of 300 ms stay below the write delay of 400, so each event puts the write off. After the
  // loop 300 ms have passed since the fifth, and the 100 further down complete the wait.
  for (let t = 1; t <= 5; t++) {
    logPracticeEvent({ t, e: 'seen', item: 'b' });
    await vi.advanceTimersByTimeAsync(300);
  }
  expect([...usePracticeStore.getState().state.seen]).toEqual([['b', 5]]);
  await vi.advanceTimersByTimeAsync(100);
  // Compares the path up to its first dash. Each event ends in a line break, so five events split
  // into six parts, less one.
  expect(write.mock.calls.map(([path, text]) => [path.split('-')[0], text.split('\n').length - 1])).toEqual([
    ['B/practice/log', 5],
  ]);
});

it('writes the answers of a phone’s page that ended before the line was back, once', async () => {
  const fs = new MemoryFS();
  await fs.writeText('A/.set.json', '{"name":"A"}');
  await fs.writeText('A/practice/items/1.json', '[{"id":"a","kind":"fragment","prompt":"…"}]');
  const open = async (files: MemoryFS) => {
    const vault = new Vault(files);
    await vault.load();
    useAppStore.setState({ vault, platform: { viaRemote: {} } as never });
    return vault;
  };
  // A write that never settles, like one on a cut line. Everything else falls through to `fs`, so
  // both vaults see the same files.
  const isCut = { writeText: () => new Promise<never>(() => {}) };
  await open(Object.assign(Object.create(fs), isCut));
  await loadPractice('A');
  logPracticeEvent({ t: 1, e: 'seen', item: 'a' });
  expect(Object.keys(localStorage).join()).toContain('kq:unwritten-practice:');

  const vault = await open(fs);
  // Fresh copies of the modules act as the next page, with nothing in memory. The app state is
  // carried over by hand, because the new copy of its store starts empty.
  vi.resetModules();
  const { useAppStore: nextStore } = await import('../../frame/app/index.ts');
  nextStore.setState(useAppStore.getState());
  const next = await import('./practice-store.ts');
  await next.restorePractice();
  // The second run must add nothing.
  await next.restorePractice();
  // Comes from the first copy of the module but for the new vault, so its events are read from the
  // files.
  const practice = practiceOf(vault, 'A');
  await practice.load();
  expect(practice.events).toEqual([{ t: 1, e: 'seen', item: 'a' }]);
});

it('gives a section’s formulas as TeX', () => {
  const typeset = (tex: string) =>
    `<span class="katex"><math><annotation encoding="application/x-tex">${tex}</annotation></math>drawn</span>`;
  const section = document.createElement('div');
  // Four forms in turn: inline KaTeX, display KaTeX, MathML with its TeX in `alttext`, and MathML
  // without any, which falls back to its plain text. The button's label must not appear.
  section.innerHTML = `<p>Let ${typeset('a')}<button>Copy</button></p><span class="katex-display">${typeset('b')}</span><math alttext="c" display="block"></math><math><mi>d</mi></math>`;
  expect(htmlToPracticeText(section)).toBe('Let $a$\n\n$$b$$\n\n$$c$$\nd');
  // The section on the page must keep its formulas, so the conversion may not alter it.
  expect(section.querySelectorAll('.katex')).toHaveLength(2);
});

it('grades an answer with the picture that was still being read when it was submitted', async () => {
  const fs = new MemoryFS();
  await fs.writeText('A/.set.json', '{"name":"A"}');
  await fs.writeText(
    'A/practice/items/1.json',
    '[{"id":"q","kind":"question","type":"short","prompt":"Why?","answer":"a"}]',
  );
  const vault = new Vault(fs);
  await vault.load();
  const graded: unknown[] = [];
  const ai = {
    cancelCompletion: async () => {},
    // Without images the request stays open, which holds the first grading until the picture
    // arrives.
    complete: ({ images }: { images?: unknown[] }) => {
      graded.push(images?.length);
      return images ? Promise.resolve('{"verdict":"correct","score":1,"feedback":""}') : new Promise(() => {});
    },
  };
  useAppStore.setState({ vault, platform: { ai } as never });
  await loadPractice('A');
  const practice = practiceOf(vault, 'A');
  await startMatch(practice);
  editAnswer(practice, { text: 'See the picture' });
  // Not awaited, as this grading waits on the model; `busy` is already set when the call returns.
  void submitAnswer(practice);
  attachPicture(practice, { data: '', mimeType: 'image/jpeg' });
  await vi.waitFor(() => expect(useMatches.getState().get(practice)?.screen.at).toBe('result'));
  // One request without a picture, then one with it.
  expect(graded).toEqual([undefined, 1]);
});

it('keeps the match of a closed window while another library’s set of that name is practised', async () => {
  async function open(id: string) {
    const fs = new MemoryFS();
    await fs.writeText('A/.set.json', '{"name":"A"}');
    const question = { id, kind: 'question', type: 'short', prompt: 'Why?', answer: 'a' };
    await fs.writeText('A/practice/items/1.json', JSON.stringify([question]));
    const vault = new Vault(fs);
    await vault.load();
    useAppStore.setState({ vault });
    await loadPractice('A');
    return practiceOf(vault, 'A');
  }
  await startMatch(await open('one'));
  window.dispatchEvent(new Event('pagehide'));
  // The same set name, but its pool lacks question `one`, so the kept match must stay in storage.
  resumeMatch(await open('other'));
  // A new vault means a new `SetPractice` with no match in memory, so what is found below came
  // from storage.
  const practice = await open('one');
  resumeMatch(practice);
  expect(useMatches.getState().get(practice)?.screen.at).toBe('ask');
});
