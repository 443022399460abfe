/*
 * Drives the real detail tab against a stubbed `rpc` that answers reads from fixed data and
 * records the writes it accepts. The tests type, leave fields, close and reopen the panel, then
 * compare the recorded calls. They cover drafts that outlive a close or a failed save, patches
 * that hold only what was changed, and paging through the activity. `beforeEach` gives each test
 * an empty record and a fresh bot in the store.
 */
import type { BotListEntry } from '@lumivane/core/bots';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { beforeEach, expect, it, vi } from 'vitest';
import { saveAll, useAppStore } from '../../frame/app/index.ts';
import type { Platform } from '../../kit/platform/index.ts';
import { useBotsStore } from '../store/index.ts';
import { DetailTab } from './Detail.tsx';

// Hoisted above the imports, so that React finds the flag set when it is first used with `act`.
vi.hoisted(() => vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true));

const bot = { id: 'b', name: 'Ada', instructions: 'Water the roses.', avatar: {} };
const entry = { bot, mine: true, state: { runs: 0 } } as unknown as BotListEntry;
/**
 * Holds accepted writes only: reads return earlier, and a write refused for lack of space throws
 * before it is pushed.
 */
let asked: [method: string, params: object][];
let isFull: boolean;
/** When the bot's settings were changed, the latest first. */
let changes: number[] = [];

const rpc = async (method: string, params: object) => {
  if (method === 'memory.get') return { botId: 'b', rev: 1, entries: [{ id: '1', tier: 'core', text: 'Likes tea' }] };
  if (method === 'activity.list') {
    // The first page comes without `before`, and infinity lets every entry through.
    const { before = Number.POSITIVE_INFINITY } = params as { before?: number };
    const items = changes.filter((at) => at < before).map((at) => ({ at, k: 'config' }));
    // Pages hold two entries. With changes 6 to 1 and `before` 5, four are older: 4 and 3 are
    // returned, and `more` is true because 2 and 1 are left.
    return { items: items.slice(0, 2), more: items.length > 2 };
  }
  // Any other read gets one empty answer that has the fields of several methods at once.
  if (!/create|update|put/.test(method)) return { byBot: {}, routines: [], events: [] };
  if (isFull) throw new Error('internal: no space');
  asked.push([method, params]);
  return {};
};
useAppStore.setState({ platform: { bots: { rpc, on: () => () => {} } } as unknown as Platform });

async function open() {
  const place = document.createElement('div');
  const root = createRoot(place);
  await act(async () => root.render(<DetailTab entry={entry} />));
  const find = <Found extends HTMLElement>(label: string) => place.querySelector<Found>(`[aria-label="${label}"]`)!;
  const type = (label: string, text: string) =>
    act(async () => {
      const field = find<HTMLInputElement | HTMLTextAreaElement>(label);
      // React tracks a field's value through a setter on the element itself. Calling the
      // prototype's setter goes round that, so the following `input` event counts as a change;
      // with a plain assignment React would ignore it.
      Object.getOwnPropertyDescriptor(Object.getPrototypeOf(field), 'value')!.set!.call(field, text);
      field.dispatchEvent(new Event('input', { bubbles: true }));
    });
  return { place, find, type, close: () => act(async () => root.unmount()) };
}

beforeEach(() => {
  asked = [];
  isFull = false;
  useBotsStore.setState({ bots: { b: entry }, memory: {} });
});

/**
 * `former` carries the wording that the edit started from, next to the new one in `patch`.
 */
const duties = { id: 'b', patch: { instructions: 'Water the lilies.' }, former: bot.instructions };

it('saves what is being written about a bot when its panel closes', async () => {
  const { find, type, close } = await open();
  await type('职责说明', 'Water the lilies.');
  await act(async () => find('记一条').click());
  await type('一条记忆', 'Likes cake');
  await close();
  expect(asked).toContainEqual(['bots.update', duties]);
  const entries = [expect.objectContaining({ text: 'Likes tea' }), expect.objectContaining({ text: 'Likes cake' })];
  // `before` lists the entries as they were read, without the new one, while `entries` is the
  // whole list to be stored.
  expect(asked).toContainEqual(['memory.put', { botId: 'b', entries, before: [entries[0]] }]);
});

it('keeps words that could not be saved', async () => {
  isFull = true;
  const { find, type } = await open();
  // React builds its `onBlur` on the bubbling `focusout`, so this stands for leaving the field.
  const leave = (label: string) =>
    act(async () => void find(label).dispatchEvent(new FocusEvent('focusout', { bubbles: true })));
  await type('职责说明', 'Water the lilies.');
  await leave('职责说明');
  await act(async () => find('记一条').click());
  await type('一条记忆', 'Likes cake');
  await leave('一条记忆');
  expect(find<HTMLTextAreaElement>('职责说明').value).toBe('Water the lilies.');
  expect(find<HTMLInputElement>('一条记忆').value).toBe('Likes cake');
  await type('职责说明', 'Water the lilies.\nFeed the cat.');
  await leave('职责说明');
  isFull = false;
  expect(await saveAll()).toBe(true);
  const instructions = 'Water the lilies.\nFeed the cat.';
  // The refused attempts left no record, so the single call is the one made once there was space.
  // It has the last text typed, and `former` is still the wording from before the first attempt.
  expect(asked).toEqual([['bots.update', { ...duties, patch: { instructions } }]]);
});

it('keeps a half-written routine until it is created, and of one that exists only what was changed', async () => {
  const first = await open();
  await act(async () => first.find('新建例行任务').click());
  await first.type('每次做什么', 'Read the news');
  await first.close();
  const again = await open();
  expect(again.find<HTMLTextAreaElement>('每次做什么').value).toBe('Read the news');
  const submit = (place: HTMLElement) =>
    act(async () => void place.querySelector('form')!.dispatchEvent(new Event('submit', { bubbles: true })));
  await submit(again.place);
  // The name was left empty, so the prompt serves as the name too.
  expect(asked[0]).toMatchObject(['routines.create', { botId: 'b', name: 'Read the news', prompt: 'Read the news' }]);
  expect(again.place.querySelector('form')).toBeNull();

  const routine = { id: 'r', botId: 'b', name: 'News', prompt: 'Read', allow: { hosts: [], sets: [] }, runs: [] };
  const show = (prompt: string) =>
    act(async () =>
      useBotsStore.setState({
        routines: { r: { ...routine, prompt, spec: { kind: 'daily', time: '09:00' } } as never },
      }),
    );
  await show('Read');
  const press = (text: string) =>
    act(async () =>
      [...again.place.querySelectorAll('button')].find((one) => one.textContent?.includes(text))!.click(),
    );
  await press('News');
  await press('编辑');
  await again.type('名字（可以不填）', 'Morning news');
  // The prompt changes from outside while the form is open and only the name has been edited. The
  // patch below must not contain a prompt, or saving would put the old `Read` back over `Read it
  // twice`.
  await show('Read it twice');
  await submit(again.place);
  expect(asked[1]).toEqual(['routines.update', { id: 'r', patch: { name: 'Morning news' } }]);
  await again.close();
});

it('leaves out nothing that was done since the activity was last read', async () => {
  const { place } = await open();
  const press = (label: string) =>
    act(async () => [...place.querySelectorAll('button')].find(({ textContent }) => textContent === label)?.click());
  changes = [2, 1];
  await press('活动');
  changes = [6, 5, 4, 3, 2, 1];
  // One more run tells the open panel that there is something new to read.
  await act(async () => useBotsStore.setState({ bots: { b: { ...entry, state: { runs: 1 } } } }));
  await press('更早的');
  await press('更早的');
  // Six entries at two a page take the new first page, 6 and 5, and two older ones. Going on from
  // the 2 and 1 that were read earlier would lose 4 and 3.
  expect(place.querySelectorAll('.bot-activity p')).toHaveLength(6);
});
