import { MemoryFS, Vault } from '@lumivane/core/library';
import { afterEach, expect, it, vi } from 'vitest';
import { useAppStore } from '../../frame/app/index.ts';
import { ALL_SETS } from './feed-set.ts';
import { htmlToPracticeText } from './making/passages.ts';
import { loadPractice, logPracticeEvent, usePracticeStore } from './practice-store.ts';

afterEach(() => vi.useRealTimers());

it('over all sets, writes a burst of events once, to the set of their item', async () => {
  const fs = new MemoryFS();
  for (const set of ['A', 'B']) await fs.writeText(`${set}/.set.json`, `{"name":"${set}"}`);
  await fs.writeText('B/practice/items/1.json', '[{"id":"b","kind":"fragment","prompt":"…"}]');
  const vault = new Vault(fs);
  await vault.load();
  useAppStore.setState({ vault });
  await loadPractice(ALL_SETS);

  vi.useFakeTimers();
  const write = vi.spyOn(fs, 'writeText');
  logPracticeEvent({ t: 0, e: 'seen', item: 'in no pool' });
  for (let t = 1; t <= 5; t++) {
    logPracticeEvent({ t, e: 'seen', item: 'b' });
    await vi.advanceTimersByTimeAsync(300);
  }
  expect([...usePracticeStore.getState().state.seen]).toEqual([['b', 5]]);
  await vi.advanceTimersByTimeAsync(100);
  expect(write.mock.calls.map(([path, text]) => [path.split('-')[0], text.split('\n').length - 1])).toEqual([
    ['B/practice/log', 5],
  ]);
});

it('gives a section’s formulas as TeX', () => {
  const typeset = (tex: string) =>
    `<span class="katex"><math><annotation encoding="application/x-tex">${tex}</annotation></math>drawn</span>`;
  const section = document.createElement('div');
  section.innerHTML = `<p>Let ${typeset('a')}<button>Copy</button></p><span class="katex-display">${typeset('b')}</span><math alttext="c" display="block"></math><math><mi>d</mi></math>`;
  expect(htmlToPracticeText(section)).toBe('Let $a$\n\n$$b$$\n\n$$c$$\nd');
  expect(section.querySelectorAll('.katex')).toHaveLength(2);
});
