import { expect, it, vi } from 'vitest';
import { MemoryFS, Vault } from '../library/index.ts';
import { logText } from './files.ts';
import type { PracticeEvent } from './records.ts';
import { SetPractice } from './set-practice.ts';

const LOG = 'S/practice/log-here.jsonl';
const seen = (t: number): PracticeEvent => ({ t, e: 'seen', item: 'a' });
const excerpt = (id: string) => `---\nid: ${id}\nkind: excerpt\n---\n\n> Light bends where two media meet, says ${id}.`;

async function library(files: Record<string, string> = {}) {
  const fs = new MemoryFS();
  for (const [path, text] of Object.entries({ 'S/.set.json': '{"name":"S"}', ...files }))
    await fs.writeText(path, text);
  const open = async () => {
    const vault = new Vault(fs);
    await vault.load();
    const practice = new SetPractice(vault, 'S', 'here');
    await practice.load();
    return practice;
  };
  return { fs, open };
}

it('reads what is readable of items and logs, and a copied log only once', async () => {
  const log = `${logText([seen(1)])}{"t":2,"e":"answer","r":"all"}\nnull\n{"t":3,"e"`;
  const { open } = await library({
    'S/practice/items/a.json': '[{"id":"a","prompt":"?","cards":7,"source":{"unit":"x"}},{"id":1,"prompt":"?"},null]',
    'S/practice/items/b.json': '[{"id":',
    'S/practice/log-there.jsonl': log,
    'S/practice/log-there (copy).jsonl': log,
    'S/practice/log-.jsonl': logText([seen(4)]),
  });
  const { stored, events } = await open();
  expect(stored).toEqual([{ id: 'a', prompt: '?', topic: '', cards: [], source: { path: '', unit: 0, label: '' } }]);
  expect(events).toEqual([seen(1)]);
});

it('pools each card’s quote once, and offers only cards that no model has dealt with', async () => {
  const quote = (id: string, more: object) => ({ id: `quote-${id}`, type: 'quote', cards: [`S/${id}`], ...more });
  const batch = JSON.stringify([quote('a', { prompt: '', skip: true }), quote('b', { prompt: 'Made', model: 'm' })]);
  const { open } = await library({
    ...Object.fromEntries([...'abcd'].map((id) => [`S/cards/${id}.md`, excerpt(id)])),
    'S/maps/m.map.json': '{"id":"m","title":"M","root":{"node":"n","card":"d","children":[]}}',
    'S/practice/items/1.json': batch,
    'S/practice/items/2.json': batch,
  });
  const practice = await open();
  const pooled = practice.pool.pool.map(({ id, model }) => `${id} ${model}`);
  expect(pooled.sort()).toEqual(['quote-b m', 'quote-c card', 'quote-d card']);
  expect(practice.cardsNeedingQuotes().map(({ id }) => id)).toEqual(['d', 'c']);
});

it('keeps the events of two windows that save at once, and a torn line before them', async () => {
  const { fs, open } = await library({ [LOG]: '{"t":0,"e"' });
  const windows = [await open(), await open()];
  for (const [at, practice] of windows.entries()) practice.record(seen(at + 1));
  await Promise.all(windows.map((practice) => practice.save()));
  expect(await fs.readText(LOG)).toBe(`{"t":0,"e"\n${logText([seen(1), seen(2)])}`);
});

it('writes over no log that it can’t read, and adds each event once when it can again', async () => {
  const { fs, open } = await library({ [LOG]: logText([seen(1)]) });
  const practice = await open();
  practice.record(seen(2));
  vi.spyOn(fs, 'readText').mockResolvedValueOnce(null);
  await expect(practice.save()).rejects.toThrow(LOG);
  await practice.load();
  expect(practice.events).toEqual([seen(1), seen(2)]);

  vi.spyOn(fs, 'writeText').mockImplementationOnce(async (path, text) => {
    fs.files.set(path, text);
    throw new Error('The folder was not flushed');
  });
  await expect(practice.save()).rejects.toThrow('flushed');
  await practice.load();
  await practice.save();
  expect(practice.events).toEqual([seen(1), seen(2)]);
  expect(await fs.readText(LOG)).toBe(logText([seen(1), seen(2)]));
});

it('does not bring a deleted set’s folder back', async () => {
  const { fs, open } = await library();
  const practice = await open();
  practice.record(seen(1));
  await practice.vault.deleteSet('S');
  await practice.save();
  expect(await fs.readText(LOG)).toBeNull();
});
